export { default } from "./++BottomPanel.svelte.ts";
export * from "./++BottomPanel.svelte.ts";
