export { default } from "./++KeymapPage.svelte.ts";
export * from "./++KeymapPage.svelte.ts";
