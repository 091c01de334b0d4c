export { default } from "./++GlassGroup.svelte.ts";
export * from "./++GlassGroup.svelte.ts";
