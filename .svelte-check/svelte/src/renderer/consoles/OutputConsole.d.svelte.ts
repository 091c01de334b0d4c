export { default } from "./++OutputConsole.svelte.ts";
export * from "./++OutputConsole.svelte.ts";
