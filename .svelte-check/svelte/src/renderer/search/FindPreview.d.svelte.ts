export { default } from "./++FindPreview.svelte.ts";
export * from "./++FindPreview.svelte.ts";
