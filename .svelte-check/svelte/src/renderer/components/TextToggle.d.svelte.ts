export { default } from "./++TextToggle.svelte.ts";
export * from "./++TextToggle.svelte.ts";
