export { default } from "./++EditorFind.svelte.ts";
export * from "./++EditorFind.svelte.ts";
