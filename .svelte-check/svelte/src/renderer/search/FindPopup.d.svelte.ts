export { default } from "./++FindPopup.svelte.ts";
export * from "./++FindPopup.svelte.ts";
