import { basename } from 'node:path';
import type { OpenedWorkspace } from '../../shared/folder.ts';

/** The folder that is open, and what was found in it. */
export class WorkspaceService {
  #root: string | null = null;

  get rootPath(): string | null {
    return this.#root;
  }

  async open(root: string): Promise<Pick<OpenedWorkspace, 'rootPath' | 'name' | 'projects' | 'detectionMs'>> {
    this.#root = root;
    return { rootPath: root, name: basename(root), projects: [], detectionMs: 0 };
  }

  close(): void {
    this.#root = null;
  }
}
