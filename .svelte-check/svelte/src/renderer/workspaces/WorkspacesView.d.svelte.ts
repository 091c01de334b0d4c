export { default } from "./++WorkspacesView.svelte.ts";
export * from "./++WorkspacesView.svelte.ts";
