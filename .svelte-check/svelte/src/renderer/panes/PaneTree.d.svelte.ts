export { default } from "./++PaneTree.svelte.ts";
export * from "./++PaneTree.svelte.ts";
