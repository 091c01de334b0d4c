export { default } from "./++WidgetButton.svelte.ts";
export * from "./++WidgetButton.svelte.ts";
