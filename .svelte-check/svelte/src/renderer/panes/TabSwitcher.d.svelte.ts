export { default } from "./++TabSwitcher.svelte.ts";
export * from "./++TabSwitcher.svelte.ts";
