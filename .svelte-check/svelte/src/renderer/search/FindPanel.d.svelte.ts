export { default } from "./++FindPanel.svelte.ts";
export * from "./++FindPanel.svelte.ts";
