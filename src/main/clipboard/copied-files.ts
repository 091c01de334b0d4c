import { access } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Clipboard } from '../../desktop/clipboard.ts';

/** The files that were copied in another program, as far as they still exist. */
export async function copiedFiles(
  clipboard: Pick<Clipboard, 'read'>,
  platform: string = process.platform,
): Promise<string[]> {
  const read = async (format: string, encoding: BufferEncoding = 'utf8') =>
    Buffer.from((await clipboard.read(format)) ?? []).toString(encoding);
  let paths: string[] = [];
  try {
    if (platform === 'darwin') {
      paths = pathsIn(namesInPropertyList(await read('NSFilenamesPboardType')));
      if (paths.length === 0) paths = pathsIn([await read('public.file-url')]);
    } else if (platform === 'win32') {
      paths = pathsIn([(await read('FileNameW', 'utf16le')).replace(/\0+$/, '')]);
    }
    if (paths.length === 0) paths = pathsIn((await read('text/uri-list')).split(/\r?\n/));
  } catch {
    return [];
  }
  const exist = await Promise.all(
    paths.map((path) =>
      access(path).then(
        () => true,
        () => false,
      ),
    ),
  );
  return paths.filter((_, at) => exist[at]);
}

/** The absolute paths among paths, file addresses, comments and whatever else a list holds. */
function pathsIn(values: string[]): string[] {
  const paths = values.map((value) => {
    const text = value.trim();
    if (!text.startsWith('file://')) return text;
    try {
      return fileURLToPath(text);
    } catch {
      return '';
    }
  });
  return [...new Set(paths.filter((path) => isAbsolute(path)))];
}

function namesInPropertyList(xml: string): string[] {
  return [...xml.matchAll(/<string>([\s\S]*?)<\/string>/g)].map(([, name]) =>
    name!
      .replaceAll('&lt;', '<')
      .replaceAll('&gt;', '>')
      .replaceAll('&quot;', '"')
      .replaceAll('&apos;', "'")
      // Last, or a name that holds the text "&lt;" would change.
      .replaceAll('&amp;', '&'),
  );
}
