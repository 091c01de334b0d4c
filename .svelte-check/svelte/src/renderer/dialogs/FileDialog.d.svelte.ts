export { default } from "./++FileDialog.svelte.ts";
export * from "./++FileDialog.svelte.ts";
