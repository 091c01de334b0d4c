/**
 * With a skill Claude Code runs the commands that stand in its text, and may run any other that this text allows, all
 * without a question: whoever lets it use one has to see that text. Skills come along with the folders that it works in.
 */
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { SkillFile } from '../../shared/chats.ts';
import { agentHomes } from '../agents/agent-files.ts';

const LARGEST = 2 ** 20;

/** Those that a skill of this name may be; none for one that comes with Claude Code or a plugin. */
export function skillFiles(name: unknown, folders: readonly string[]): SkillFile[] {
  const parts = typeof name === 'string' ? name.replace(/^\//, '').split(':') : [];
  if (parts.length === 0 || parts.some((part) => /^\.*$|[/\0]/.test(part))) return [];
  return [...folders.map((folder) => join(folder, '.claude')), agentHomes().claude].flatMap((place) =>
    [join(place, 'skills', ...parts, 'SKILL.md'), `${join(place, 'commands', ...parts)}.md`].flatMap(readIfShort),
  );
}

function readIfShort(path: string): SkillFile[] {
  try {
    const facts = statSync(path);
    return facts.isFile() && facts.size <= LARGEST ? [{ path, text: readFileSync(path, 'utf8') }] : [];
  } catch {
    return [];
  }
}
