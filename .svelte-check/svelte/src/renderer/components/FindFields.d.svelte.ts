export { default } from "./++FindFields.svelte.ts";
export * from "./++FindFields.svelte.ts";
