export { default } from "./++FindQuery.svelte.ts";
export * from "./++FindQuery.svelte.ts";
