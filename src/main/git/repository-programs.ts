import { join } from 'node:path';
import type { ProgramConsent, ProgramsOf } from '../../core/git/repository-programs.ts';
import type { MessageBox } from '../../shared/dialogs.ts';
import { JsonFile } from '../profile/json-file.ts';

interface Answers {
  [repository: string]: { [command: string]: boolean };
}

interface Concerned {
  profile: string;
  /** The number of the button that was pressed. */
  message(box: MessageBox): Promise<number>;
  /** Files read without these programs look different now. */
  allowed(): void;
}

/** Put off with Escape, or lost with the window: the next start asks again. */
const UNDECIDED = -1;

/** Remembers which programs may run that only a repository's own settings name, and asks about those that are new. */
export class RepositoryPrograms implements ProgramConsent {
  #file: JsonFile<Answers>;
  #answers: Promise<Answers>;
  #asking = new Set<string>();

  constructor(private concerned: Concerned) {
    this.#file = new JsonFile(join(concerned.profile, 'repository-programs.json'), checked);
    this.#answers = this.#file.read();
  }

  async isAllowed(repository: string, command: string): Promise<boolean> {
    return (await this.#answers)[repository]?.[command] === true;
  }

  /** For what the person has just begun: a "no" of last time is no answer to this. */
  async ask(wanted: ProgramsOf): Promise<boolean> {
    return this.#ask(wanted, false);
  }

  /** Asks about programs that files go through, once: nobody has to answer to go on. */
  async offer(missing: ProgramsOf[]): Promise<void> {
    for (const { repository, commands } of missing) {
      const answers = (await this.#answers)[repository] ?? {};
      const open = commands.filter((command) => answers[command] === undefined);
      if (open.length === 0 || this.#asking.has(repository)) continue;
      this.#asking.add(repository);
      try {
        await this.#ask({ repository, commands: open }, true);
      } finally {
        this.#asking.delete(repository);
      }
    }
  }

  async #ask({ repository, commands }: ProgramsOf, unasked: boolean): Promise<boolean> {
    const isOne = commands.length === 1;
    const answer = await this.concerned.message({
      kind: 'warning',
      message: isOne ? 'Let this repository run a program?' : `Let this repository run ${commands.length} programs?`,
      detail: [
        `Its own settings pass files through ${isOne ? 'this command' : 'these commands'}.`,
        unasked
          ? 'Allow what you know. Without it files may show as changed.'
          : 'Allow what you know. Otherwise nothing is changed.',
      ].join(' '),
      quotes: [{ label: 'Settings', name: join(repository, 'config') }, ...commands.map((text) => ({ text }))],
      buttons: ['Run', 'Don’t Run'],
      standard: 1,
      cancel: UNDECIDED,
      unasked,
    });
    const isAllowed = answer === 0;
    const given = Object.fromEntries(commands.map((command) => [command, isAllowed]));
    const add = (answers: Answers) => ({ ...answers, [repository]: { ...answers[repository], ...given } });
    // It holds while Tarvik runs, also where it cannot be written down.
    this.#answers = this.#answers.then(add);
    if (answer !== UNDECIDED)
      await this.#file.update(add).catch((error) => console.error('An answer could not be kept:', error));
    if (isAllowed) this.concerned.allowed();
    return isAllowed;
  }
}

function checked(found: unknown): Answers {
  const answers: Answers = {};
  for (const [repository, commands] of Object.entries(Object(found)))
    answers[repository] = Object.fromEntries(
      Object.entries(Object(commands)).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean'),
    );
  return answers;
}
