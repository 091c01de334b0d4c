export { default } from "./++CloseQuestion.svelte.ts";
export * from "./++CloseQuestion.svelte.ts";
