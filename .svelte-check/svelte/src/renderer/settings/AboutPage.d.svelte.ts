export { default } from "./++AboutPage.svelte.ts";
export * from "./++AboutPage.svelte.ts";
