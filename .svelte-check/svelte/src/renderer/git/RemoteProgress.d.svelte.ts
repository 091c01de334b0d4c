export { default } from "./++RemoteProgress.svelte.ts";
export * from "./++RemoteProgress.svelte.ts";
