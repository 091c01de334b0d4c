export { default } from "./++KeymapHead.svelte.ts";
export * from "./++KeymapHead.svelte.ts";
