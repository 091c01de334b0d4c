export { default } from "./++NewItemRow.svelte.ts";
export * from "./++NewItemRow.svelte.ts";
