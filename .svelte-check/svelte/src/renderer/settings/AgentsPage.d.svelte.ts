export { default } from "./++AgentsPage.svelte.ts";
export * from "./++AgentsPage.svelte.ts";
