export { default } from "./++Dot.svelte.ts";
export * from "./++Dot.svelte.ts";
