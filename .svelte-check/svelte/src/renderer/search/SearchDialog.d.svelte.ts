export { default } from "./++SearchDialog.svelte.ts";
export * from "./++SearchDialog.svelte.ts";
