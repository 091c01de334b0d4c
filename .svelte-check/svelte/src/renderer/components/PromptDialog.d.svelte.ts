export { default } from "./++PromptDialog.svelte.ts";
export * from "./++PromptDialog.svelte.ts";
