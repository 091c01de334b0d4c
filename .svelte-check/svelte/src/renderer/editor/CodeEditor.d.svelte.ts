export { default } from "./++CodeEditor.svelte.ts";
export * from "./++CodeEditor.svelte.ts";
