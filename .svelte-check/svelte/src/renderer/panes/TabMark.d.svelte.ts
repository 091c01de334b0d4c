export { default } from "./++TabMark.svelte.ts";
export * from "./++TabMark.svelte.ts";
