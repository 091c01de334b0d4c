export { default } from "./++InlineInput.svelte.ts";
export * from "./++InlineInput.svelte.ts";
