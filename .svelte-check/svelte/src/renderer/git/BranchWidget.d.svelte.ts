export { default } from "./++BranchWidget.svelte.ts";
export * from "./++BranchWidget.svelte.ts";
