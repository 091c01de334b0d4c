export { default } from "./++FileIcon.svelte.ts";
export * from "./++FileIcon.svelte.ts";
