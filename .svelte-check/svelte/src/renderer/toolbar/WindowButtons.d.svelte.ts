export { default } from "./++WindowButtons.svelte.ts";
export * from "./++WindowButtons.svelte.ts";
