import { join } from 'node:path';
import { JsonFile } from '../profile/json-file.ts';
import { fieldsOf } from './agent-files.ts';

/** Whether a worktree that is opened starts its agent: until somebody switches that off. */
export class WorktreeAgentSwitch {
  #file: JsonFile<{ on: boolean }>;

  constructor(profile: string) {
    this.#file = new JsonFile(join(profile, 'worktree-agent.json'), (found) => ({
      on: fieldsOf(found)?.['on'] !== false,
    }));
  }

  async read(): Promise<boolean> {
    return (await this.#file.read()).on;
  }

  async set(on: boolean): Promise<void> {
    await this.#file.update(() => ({ on }));
  }
}
