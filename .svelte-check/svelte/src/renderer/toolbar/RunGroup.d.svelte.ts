export { default } from "./++RunGroup.svelte.ts";
export * from "./++RunGroup.svelte.ts";
