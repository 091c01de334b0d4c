/** The code editor is a large program, which comes by itself. */
export const loadEditor = () => import('./CodeEditor.svelte');
