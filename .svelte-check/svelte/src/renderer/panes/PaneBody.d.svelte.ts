export { default } from "./++PaneBody.svelte.ts";
export * from "./++PaneBody.svelte.ts";
