export { default } from "./++Tab.svelte.ts";
export * from "./++Tab.svelte.ts";
