import { readFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { agentInCommand, normaliseAgentId } from '../../shared/agents.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { WorktreeConfig } from '../../shared/worktrees.ts';
import { JsonFile } from '../profile/json-file.ts';

/** As it is stored: what was never set is absent. */
type Entry = Partial<WorktreeConfig>;
type Entries = Record<string, unknown>;

const FILE = 'worktrees.json';
/** Where an older version kept them. It is only read. */
const OLDER_FILE = 'lanes.json';

/** Where each repository's new worktrees go, how they are set up, and which agent starts in them. */
export class WorktreeSettings {
  #file: JsonFile<Entries | null>;

  constructor(
    private profile: string,
    private defaultRoot: (repository: string) => string,
  ) {
    this.#file = new JsonFile(join(profile, FILE), entriesOf);
  }

  async read(repository: string): Promise<WorktreeConfig> {
    return this.#configOf((await this.#file.read()) ?? (await this.#older()), repository);
  }

  /** Fails when they cannot be stored. */
  async change(repository: string, changes: Entry): Promise<WorktreeConfig> {
    const entries = await this.#file.update(async (found) => {
      const old = found ?? (await this.#older());
      const { root, setup, agent } = this.#configOf(old, repository);
      const next: WorktreeConfig = {
        root: changes.root ?? root,
        setup: changes.setup ?? setup,
        agent: changes.agent === undefined ? agent : normaliseAgentId(changes.agent),
      };
      return { ...adopted(old), [repository]: next };
    });
    return this.#configOf(entries ?? {}, repository);
  }

  async move(from: string, to: string): Promise<void> {
    await this.#file.update((found) => {
      if (!found || !(from in found) || to in found) return found;
      const { [from]: entry, ...others } = found;
      return { ...others, [to]: entry };
    });
  }

  #configOf(entries: Entries, repository: string): WorktreeConfig {
    const { root, setup, agent } = adopt(entries[repository], repository);
    return {
      root: root || this.defaultRoot(repository),
      setup: setup ?? '',
      // Whoever has turned it off has an empty text there.
      agent: agent === undefined ? 'claude' : normaliseAgentId(agent),
    };
  }

  async #older(): Promise<Entries> {
    try {
      return entriesOf(JSON.parse(await readFile(join(this.profile, OLDER_FILE), 'utf8'))) ?? {};
    } catch {
      return {};
    }
  }
}

const entriesOf = (found: unknown): Entries | null =>
  typeof found === 'object' && found !== null ? { ...found } : null;

const adopted = (entries: Entries): Entries =>
  Object.fromEntries(Object.entries(entries).map(([repository, entry]) => [repository, adopt(entry, repository)]));

/** Brings what an older version has stored into today's form. */
function adopt(stored: unknown, repository: string): Entry {
  if (!isRecord(stored)) return {};
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
  const entry: Entry = { ...stored, root: text(stored.root), setup: text(stored.setup), agent: text(stored.agent) };
  const oldDefault = join(dirname(repository), `${basename(repository)}-lanes`);
  if (entry.root && resolve(entry.root) === oldDefault) entry.root = undefined;
  // The agent once was a command line among those of the set-up.
  if (entry.setup?.trim() && agentInCommand(entry.setup)) {
    entry.agent ??= normaliseAgentId(entry.setup);
    entry.setup = '';
  }
  return entry;
}
