export { default } from "./++MessageDialog.svelte.ts";
export * from "./++MessageDialog.svelte.ts";
