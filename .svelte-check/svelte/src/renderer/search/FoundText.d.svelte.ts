export { default } from "./++FoundText.svelte.ts";
export * from "./++FoundText.svelte.ts";
