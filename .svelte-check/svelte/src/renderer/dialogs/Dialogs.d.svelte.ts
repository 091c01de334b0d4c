export { default } from "./++Dialogs.svelte.ts";
export * from "./++Dialogs.svelte.ts";
