import type * as Monaco from 'monaco-editor';

/** The settings of many tools are JSON with comments and last commas, whatever their name says. */
const LENIENT =
  /(?:^|\/)(?:[jt]sconfig[^/]*\.json|[^/]*\.(?:jsonc|json5|code-workspace)|\.(?:babel|eslint|swc)rc(?:\.json)?|\.vscode\/[^/]+\.json|devcontainer\.json)$/;
/** How the language service names what it finds wrong with them. */
const COMPLAINTS = new Set(['519', '521']);

export function allowJsonComments({ editor }: typeof Monaco): void {
  editor.onDidChangeMarkers((files) => {
    for (const resource of files.filter(({ path }) => LENIENT.test(path))) {
      const markers = editor.getModelMarkers({ resource, owner: 'json' });
      const kept = markers.filter(({ code }) => !COMPLAINTS.has(String(code)));
      const model = editor.getModel(resource);
      if (model && kept.length < markers.length) editor.setModelMarkers(model, 'json', kept);
    }
  });
}
