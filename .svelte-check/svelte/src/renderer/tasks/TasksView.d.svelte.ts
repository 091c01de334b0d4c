export { default } from "./++TasksView.svelte.ts";
export * from "./++TasksView.svelte.ts";
