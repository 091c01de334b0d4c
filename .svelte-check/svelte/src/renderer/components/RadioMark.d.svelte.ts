export { default } from "./++RadioMark.svelte.ts";
export * from "./++RadioMark.svelte.ts";
