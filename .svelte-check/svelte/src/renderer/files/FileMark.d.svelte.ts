export { default } from "./++FileMark.svelte.ts";
export * from "./++FileMark.svelte.ts";
