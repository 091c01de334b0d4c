export { default } from "./++ContextMenu.svelte.ts";
export * from "./++ContextMenu.svelte.ts";
