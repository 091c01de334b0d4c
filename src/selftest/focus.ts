/** Which words of a stage's name put it into which area. */
export const AREAS: readonly [area: string, test: RegExp][] = [
  ['worktrees', /worktree/],
  ['branches', /branch/],
  ['terminals', /terminal|shell/],
  ['search', /search/],
  ['proxy', /proxy/],
  ['diffs', /diff/],
  ['chats', /chat/],
  ['agents', /agent/],
  ['git', /git/],
  ['devices', /device/],
  ['light', /^light:/],
];

/** Every other stage stands on these two. */
const ALWAYS = ['render', 'workspace'];

export const areasOf = (stage: string): string[] =>
  AREAS.filter(([, test]) => test.test(stage.toLowerCase())).map(([area]) => area);

/** The areas that a run is confined to; none means all. */
export class Focus {
  readonly areas: readonly string[];

  constructor(list = '') {
    this.areas = list
      .split(',')
      .map((word) => word.trim().toLowerCase())
      .filter(Boolean);
  }

  covers(stage: string): boolean {
    return (
      this.areas.length === 0 || ALWAYS.includes(stage) || areasOf(stage).some((area) => this.areas.includes(area))
    );
  }
}
