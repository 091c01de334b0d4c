export { default } from "./++ToolWindow.svelte.ts";
export * from "./++ToolWindow.svelte.ts";
