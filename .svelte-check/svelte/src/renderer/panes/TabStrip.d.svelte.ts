export { default } from "./++TabStrip.svelte.ts";
export * from "./++TabStrip.svelte.ts";
