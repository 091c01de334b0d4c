export { default } from "./++MediaPreview.svelte.ts";
export * from "./++MediaPreview.svelte.ts";
