/**
 * What is dropped into the code editor comes as a template with places to fill in. The part that fills them is not in this
 * editor, which writes the template itself: with "$0" behind the text, and a backslash before each "}".
 */
import { IBulkEditService } from 'monaco-editor/editor/browser/services/bulkEditService.js';
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js';

const textOf = (template: string) => template.replace(/\$0$/, '').replace(/\\([$}\\])/g, '$1');

export function takeDroppedText(): void {
  const service = StandaloneServices.get(IBulkEditService);
  const apply = service.apply.bind(service);
  service.apply = (change, options) => {
    for (const { textEdit } of Array.isArray(change) ? change : change.edits)
      if (textEdit?.insertAsSnippet) textEdit.text = textOf(textEdit.text);
    return apply(change, options);
  };
}
