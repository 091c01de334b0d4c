/** What reaches a program from the clipboard. */
import type { Terminal } from '@xterm/xterm';
import type { PasteContents } from '../../shared/folder.ts';

type PastePlan =
  | { kind: 'paths' | 'text'; text: string }
  /** The agent reads the picture from the clipboard itself. */
  | { kind: 'agent-image' }
  | { kind: 'image-file' }
  | { kind: 'none' };

/** Tells a coding agent to look at the clipboard. */
const AGENT_IMAGE_KEY = '\x16';

export function planPaste({ files, text, image }: PasteContents, agent: boolean): PastePlan {
  if (files.length) return { kind: 'paths', text: files.map(escapePath).join(' ') };
  if (text) return { kind: 'text', text };
  if (image) return { kind: agent ? 'agent-image' : 'image-file' };
  return { kind: 'none' };
}

/** What is taken out later would leave its backslash, and with that the next sign bare. */
const escapePath = (path: string) => path.replace(/\p{Cc}/gu, '').replace(/[^\w./@%+=:,-]/gu, '\\$&');

/** The path with room between it and the characters on both sides of the cursor. */
export function spacePath(text: string, before: string, after: string): string {
  return `${before.trim() ? ' ' : ''}${text}${after && !after.trim() ? '' : ' '}`;
}

/** All but tabs and line ends. */
const CONTROL_CHARACTERS = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g;

/** Pastes as the program asked for it; a text that ends the paste or interrupts the line would run what follows. */
export function pasteText(terminal: Terminal, text: string): void {
  terminal.paste(text.replace(CONTROL_CHARACTERS, ''));
}

export async function pasteInto(terminal: Terminal, agent: boolean, send: (text: string) => void): Promise<void> {
  const plan = planPaste(await tarvik.clipboard.readForPaste(), agent);
  switch (plan.kind) {
    case 'text':
      return pasteText(terminal, plan.text);
    case 'paths':
      return pasteText(terminal, agent ? plan.text : spacedToCursor(terminal, plan.text));
    case 'agent-image':
      return send(AGENT_IMAGE_KEY);
    case 'image-file': {
      const path = await tarvik.clipboard.saveImage();
      if (path) pasteText(terminal, spacedToCursor(terminal, escapePath(path)));
    }
  }
}

function spacedToCursor(terminal: Terminal, text: string): string {
  const { active } = terminal.buffer;
  const line = active.getLine(active.baseY + active.cursorY);
  const cell = (column: number) => (column < 0 ? '' : (line?.getCell(column)?.getChars() ?? ''));
  return spacePath(text, cell(active.cursorX - 1), cell(active.cursorX));
}
