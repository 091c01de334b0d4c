/** The editor's services can be replaced before the first of them is used; its own types do not tell how. */
declare module 'monaco-editor/editor/standalone/browser/standaloneServices.js' {
  export const StandaloneServices: { initialize(services: Record<string, object>): void };
}
