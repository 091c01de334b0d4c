export { default } from "./++LayoutMenu.svelte.ts";
export * from "./++LayoutMenu.svelte.ts";
