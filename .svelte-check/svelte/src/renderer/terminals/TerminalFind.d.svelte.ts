export { default } from "./++TerminalFind.svelte.ts";
export * from "./++TerminalFind.svelte.ts";
