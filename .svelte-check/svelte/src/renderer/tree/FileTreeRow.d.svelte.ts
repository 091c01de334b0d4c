export { default } from "./++FileTreeRow.svelte.ts";
export * from "./++FileTreeRow.svelte.ts";
