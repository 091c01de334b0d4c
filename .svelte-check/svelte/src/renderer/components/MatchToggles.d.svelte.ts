export { default } from "./++MatchToggles.svelte.ts";
export * from "./++MatchToggles.svelte.ts";
