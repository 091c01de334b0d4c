export { default } from "./++BranchList.svelte.ts";
export * from "./++BranchList.svelte.ts";
