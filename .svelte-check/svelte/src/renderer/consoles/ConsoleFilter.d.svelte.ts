export { default } from "./++ConsoleFilter.svelte.ts";
export * from "./++ConsoleFilter.svelte.ts";
