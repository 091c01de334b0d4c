export { default } from "./++ToolsPage.svelte.ts";
export * from "./++ToolsPage.svelte.ts";
