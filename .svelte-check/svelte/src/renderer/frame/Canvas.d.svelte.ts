export { default } from "./++Canvas.svelte.ts";
export * from "./++Canvas.svelte.ts";
