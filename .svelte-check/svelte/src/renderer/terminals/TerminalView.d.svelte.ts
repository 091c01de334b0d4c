export { default } from "./++TerminalView.svelte.ts";
export * from "./++TerminalView.svelte.ts";
