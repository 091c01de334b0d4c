/** What goes with a message, checked before an agent gets it. */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import {
  type ChatImage,
  IMAGE_TYPES,
  MAX_CHAT_FOLDERS,
  MAX_CHAT_IMAGE_BASE64,
  MAX_CHAT_IMAGES,
} from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';

/** Folders that an agent can be given beside its own. */
export async function checkFolders(folders: string[]): Promise<string[]> {
  const named = [...new Set(folders.filter((folder) => isAbsolute(folder)))];
  const found = await Promise.all(named.map((folder) => stat(folder).catch(() => null)));
  return named.filter((_, at) => found[at]?.isDirectory()).slice(0, MAX_CHAT_FOLDERS);
}

/** Those pictures of a message that an agent takes. */
export function checkImages(images: unknown): ChatImage[] {
  const checked = (Array.isArray(images) ? images : []).flatMap((image) => {
    const { mediaType, data } = isRecord(image) ? image : {};
    const type = IMAGE_TYPES.find((known) => known === mediaType);
    if (!type || typeof data !== 'string' || data.length > MAX_CHAT_IMAGE_BASE64) return [];
    return /^[a-z0-9+/]+={0,2}$/i.test(data) ? [{ mediaType: type, data }] : [];
  });
  return checked.slice(0, MAX_CHAT_IMAGES);
}
