export { default } from "./++Pane.svelte.ts";
export * from "./++Pane.svelte.ts";
