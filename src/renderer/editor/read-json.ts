/** JSON that is only read: in its colours, but without the service that gets a copy of the whole text to find mistakes in it. */
import { TokenizationRegistry } from 'monaco-editor/editor/common/languages.js';
import { monaco } from './monaco.ts';

export const READ_JSON = 'json-to-read';

monaco.languages.register({ id: READ_JSON });
TokenizationRegistry.onDidChange(({ changedLanguages }) => {
  const colours = changedLanguages.includes('json') && TokenizationRegistry.get('json');
  if (colours) TokenizationRegistry.register(READ_JSON, colours);
});
// They come with the first text of that language.
monaco.editor.createModel('', 'json').dispose();
