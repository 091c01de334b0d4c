export { default } from "./++DragGhost.svelte.ts";
export * from "./++DragGhost.svelte.ts";
