export { default } from "./++ToolStripe.svelte.ts";
export * from "./++ToolStripe.svelte.ts";
