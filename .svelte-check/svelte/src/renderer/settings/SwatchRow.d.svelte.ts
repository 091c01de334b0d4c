export { default } from "./++SwatchRow.svelte.ts";
export * from "./++SwatchRow.svelte.ts";
