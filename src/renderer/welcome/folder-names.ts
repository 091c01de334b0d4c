/** What the welcome screen writes for a project folder. */
import { folderName } from '../worktrees/project-list.ts';

/** Two letters for a folder's tile: of its first two words, else of its only one. */
export function initials(folder: string): string {
  const name = folderName(folder);
  const words = name.split(/[-_ .]/).filter(Boolean);
  const letters = words.length > 1 ? words.slice(0, 2).map((word) => [...word][0]) : [...name].slice(0, 2);
  return letters.join('').toUpperCase();
}

export function shortPath(folder: string): string {
  return folder.replace(/^(\/(Users|home)\/[^/]+|\/root)(?=\/|$)/, '~');
}
