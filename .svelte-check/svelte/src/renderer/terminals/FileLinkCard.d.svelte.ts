export { default } from "./++FileLinkCard.svelte.ts";
export * from "./++FileLinkCard.svelte.ts";
