export { default } from "./++KeymapHelp.svelte.ts";
export * from "./++KeymapHelp.svelte.ts";
