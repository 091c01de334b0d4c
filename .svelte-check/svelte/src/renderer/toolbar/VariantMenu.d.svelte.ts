export { default } from "./++VariantMenu.svelte.ts";
export * from "./++VariantMenu.svelte.ts";
