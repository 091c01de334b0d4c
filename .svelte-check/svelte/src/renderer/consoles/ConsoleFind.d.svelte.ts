export { default } from "./++ConsoleFind.svelte.ts";
export * from "./++ConsoleFind.svelte.ts";
