export { default } from "./++AppearancePage.svelte.ts";
export * from "./++AppearancePage.svelte.ts";
