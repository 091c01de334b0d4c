/** Pictures given to a message: made to fit what the agent takes, and kept as they are where they do already. */
import { type ChatImage, MAX_CHAT_IMAGE_BASE64 } from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';

/** `url` is the same picture, for the page. */
export type Picture = ChatImage & { id: string; url: string };

const LONGEST_SIDE = 2000;
const SENT_AS_IS = /^data:(image\/(?:png|jpeg|gif|webp));base64,(?=.)/;
const SMALLER = [
  { side: LONGEST_SIDE, quality: 0.9 },
  { side: 1400, quality: 0.8 },
  { side: 1000, quality: 0.7 },
];

function dataUrlParts(url: string): ChatImage | null {
  const [head, mediaType] = SENT_AS_IS.exec(url) ?? [];
  return head ? { mediaType: mediaType as ChatImage['mediaType'], data: url.slice(head.length) } : null;
}

/** As they are kept until somebody has them: the address holds all the rest. */
export const packPictures = (pictures: readonly Picture[]) => pictures.map(({ id, url }) => ({ id, url }));

export const unpackPictures = (found: unknown): Picture[] =>
  (Array.isArray(found) ? found : []).flatMap((picture) => {
    const { id, url } = isRecord(picture) ? picture : {};
    const parts = typeof url === 'string' && dataUrlParts(url);
    return parts && typeof id === 'string' ? [{ ...parts, id, url: url as string }] : [];
  });

/** Never larger than it is. */
function fitSize(width: number, height: number, longest = LONGEST_SIDE): { width: number; height: number } {
  const scale = Math.min(1, longest / Math.max(width, height, 1));
  const fit = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: fit(width), height: fit(height) };
}

/** Fails with one sentence for the person. */
export async function readPicture(file: Blob): Promise<Picture> {
  const bitmap = await createImageBitmap(file).catch(() => {
    throw new Error('That is not an image Tarvik can read.');
  });
  try {
    const { width, height } = bitmap;
    const isSmall = Math.max(width, height) <= LONGEST_SIDE && (file.size * 4) / 3 <= MAX_CHAT_IMAGE_BASE64;
    const asIs = isSmall ? await sendable(file) : null;
    if (asIs) return asIs;
    for (const { side, quality } of SMALLER) {
      const size = fitSize(width, height, side);
      const canvas = new OffscreenCanvas(size.width, size.height);
      canvas.getContext('2d')!.drawImage(bitmap, 0, 0, size.width, size.height);
      const picture = await sendable(await canvas.convertToBlob({ type: 'image/webp', quality }));
      if (picture) return picture;
    }
  } finally {
    bitmap.close();
  }
  throw new Error('That image is too big to send.');
}

/** Null: of another kind, or too long once it is written out. */
async function sendable(blob: Blob): Promise<Picture | null> {
  const url = await dataUrlOf(blob);
  const parts = dataUrlParts(url);
  return parts && parts.data.length <= MAX_CHAT_IMAGE_BASE64 ? { ...parts, url, id: crypto.randomUUID() } : null;
}

const dataUrlOf = (blob: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error('The image could not be read.'));
    reader.readAsDataURL(blob);
  });
