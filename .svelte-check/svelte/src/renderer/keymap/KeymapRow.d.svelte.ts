export { default } from "./++KeymapRow.svelte.ts";
export * from "./++KeymapRow.svelte.ts";
