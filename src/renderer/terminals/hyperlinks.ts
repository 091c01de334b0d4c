/** Links that a program marked as such, with an address that its text need not show. */
import type { ILinkHandler, Terminal } from '@xterm/xterm';

type HyperlinkKind = 'web' | 'picture' | 'file';

export type LinkHooks = {
  /** The link as it was printed. */
  onPictureLink(link: string): void;
  onFileLink(path: string): void;
};

const PICTURE = /\.(png|jpe?g|gif|webp|heic|heif|bmp|tiff?)$/i;

/** A link that names nothing we open has no kind. */
export function hyperlinkKind(link: string): HyperlinkKind | null {
  if (/^https?:\/\//i.test(link)) return 'web';
  const path = hyperlinkPath(link);
  if (path === null) return null;
  return PICTURE.test(path) ? 'picture' : 'file';
}

export function hyperlinkPath(link: string): string | null {
  if (link.startsWith('/')) return link;
  if (!/^file:\/\//i.test(link)) return null;
  try {
    return decodeURIComponent(new URL(link).pathname);
  } catch {
    return null;
  }
}

/** Whoever marks letters of a link with the pointer does not want to go where it leads. */
export const isMarking = (terminal: Terminal): boolean => terminal.hasSelection();

/** A program that takes the mouse hears of its release after the link does, and where, only while it is on screen. */
export const afterRelease = (open: () => void): void => void setTimeout(open);

/** Without hooks only addresses of the web are links. */
export function linkHandler(terminal: () => Terminal, hooks?: () => LinkHooks): ILinkHandler {
  return {
    allowNonHttpProtocols: hooks !== undefined,
    activate(_, link) {
      if (isMarking(terminal())) return;
      const kind = hyperlinkKind(link);
      if (kind === 'web') tarvik.openLink(link);
      else if (kind === 'picture') afterRelease(() => hooks?.().onPictureLink(link));
      else if (kind === 'file') afterRelease(() => hooks?.().onFileLink(hyperlinkPath(link)!));
    },
    hover(_, link) {
      const kind = hyperlinkKind(link);
      const tip = kind === 'picture' ? 'Click to preview' : kind === 'file' ? (hyperlinkPath(link) ?? link) : link;
      if (kind) terminal().element!.title = tip;
    },
    leave: () => terminal().element?.removeAttribute('title'),
  };
}
