import { CLIPBOARD_REFUSED } from '../shared/wire.ts';

/**
 * The clipboard of a browser that is not ours. It asks the person before it lets a page look, but a page that is pasted
 * into gets everything: what came last that way is answered without a question.
 */
const FRESH_MS = 2_000;

type Contents = { types: readonly string[]; read(type: string): Promise<Blob> | Blob };
let pasted: { at: number; contents: Contents } | null = null;

export const clipboardDuties = {
  clipboardFormats: () => orRefused(async () => (await contents()).types),
  readClipboard: (format: string) =>
    orRefused(async () => {
      const { types, read } = await contents();
      return types.includes(format) ? new Uint8Array(await (await read(format)).arrayBuffer()) : null;
    }),
  writeClipboard: (format: string, content: Uint8Array<ArrayBuffer>) =>
    orRefused(() =>
      navigator.clipboard.write([new ClipboardItem({ [format]: new Blob([content], { type: format }) })]),
    ),
};

addEventListener(
  'paste',
  ({ clipboardData }) => {
    if (!clipboardData) return;
    // Only during the event can it be read.
    const texts = [...clipboardData.types]
      .filter((type) => type.includes('/'))
      .map((type) => [type, new Blob([clipboardData.getData(type)])] as const);
    const files = [...clipboardData.files].map((file) => [file.type, file] as const);
    const all = new Map<string, Blob>([...texts, ...files]);
    pasted = { at: performance.now(), contents: { types: [...all.keys()], read: (type) => all.get(type)! } };
  },
  { capture: true },
);

async function contents(): Promise<Contents> {
  if (pasted && performance.now() - pasted.at < FRESH_MS) return pasted.contents;
  const items = await navigator.clipboard.read();
  return {
    types: items.flatMap((item) => item.types),
    read: (type) => items.find(({ types }) => types.includes(type))!.getType(type),
  };
}

async function orRefused<T>(act: () => Promise<T>): Promise<T | typeof CLIPBOARD_REFUSED> {
  try {
    return await act();
  } catch (error) {
    if ((error as Error).name === 'NotAllowedError' || !navigator.clipboard) return CLIPBOARD_REFUSED;
    throw error;
  }
}
