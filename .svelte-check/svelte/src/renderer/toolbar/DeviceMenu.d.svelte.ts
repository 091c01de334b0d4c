export { default } from "./++DeviceMenu.svelte.ts";
export * from "./++DeviceMenu.svelte.ts";
