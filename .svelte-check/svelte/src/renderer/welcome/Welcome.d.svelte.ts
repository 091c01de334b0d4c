export { default } from "./++Welcome.svelte.ts";
export * from "./++Welcome.svelte.ts";
