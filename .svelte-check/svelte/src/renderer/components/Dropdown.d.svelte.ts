export { default } from "./++Dropdown.svelte.ts";
export * from "./++Dropdown.svelte.ts";
