export { default } from "./++FileTree.svelte.ts";
export * from "./++FileTree.svelte.ts";
