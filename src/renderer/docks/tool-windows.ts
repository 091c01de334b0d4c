/** Every tool window. A new one is a row here, in the order of the stripes, and its component in views.ts. */
import { counted } from '../../shared/words.ts';
import type { IconName } from '../components/icons.ts';
import type { Tone } from '../components/tones.ts';

export type DockSide = 'left' | 'right';

/** What the buttons on the stripes tell of. */
interface News {
  overview: { asks: boolean; busy: boolean };
  git: { here: { hasConflicts: boolean; changedCount: number } };
  proxy: { status: { running: boolean }; shown: boolean };
  composer: { paused: readonly unknown[] };
}

interface ToolWindow {
  side: DockSide | 'bottom';
  title: string;
  /** Of its button on the stripe; one without is reached by its key, the palette or another view. */
  icon?: IconName;
  beta?: true;
  /** A small dot on its button: something there wants to be seen. */
  dot?: (news: News) => Tone | null;
  /** What the dot means, when it is more than news. */
  says?: (news: News) => string | null;
  /** Somebody may have put its button away. */
  hidden?: (news: News) => boolean;
}

const rows = {
  worktrees: { side: 'left', title: 'Workspaces', icon: 'worktrees', dot: agentsAtWork, says: whoAsks },
  tasks: { side: 'left', title: 'Tasks' },
  pulls: { side: 'left', title: 'Pull Requests' },

  files: { side: 'right', title: 'Project', icon: 'folder' },
  commit: { side: 'right', title: 'Commit', icon: 'commit', dot: changes },
  history: { side: 'right', title: 'History' },
  notes: { side: 'right', title: 'Notes', icon: 'notes' },

  run: { side: 'bottom', title: 'Ledgra', icon: 'log' },
  proxy: {
    side: 'bottom',
    title: 'Proxy',
    icon: 'proxy',
    beta: true,
    dot: proxyTone,
    says: heldRequests,
    hidden: ({ proxy }) => !proxy.shown,
  },
  find: { side: 'bottom', title: 'Find', icon: 'search' },
  git: { side: 'bottom', title: 'Git', icon: 'branch' },
} as const satisfies Record<string, ToolWindow>;

function agentsAtWork({ overview }: News): Tone | null {
  if (overview.asks) return 'warn';
  return overview.busy ? 'accent' : null;
}

function whoAsks({ overview }: News): string | null {
  return overview.asks ? 'an agent asks you' : null;
}

function changes({ git }: News): Tone | null {
  if (git.here.hasConflicts) return 'danger';
  return git.here.changedCount > 0 ? 'accent' : null;
}

function proxyTone({ proxy, composer }: News): Tone | null {
  // The panel may be closed, or the window in another project by now.
  if (composer.paused.length > 0) return 'warn';
  return proxy.status.running ? 'ok' : null;
}

function heldRequests({ composer }: News): string | null {
  return composer.paused.length > 0 ? `${counted(composer.paused.length, 'request')} held` : null;
}

type Rows = typeof rows;
export type ToolView = keyof Rows;
export type BottomView = { [View in ToolView]: Rows[View]['side'] extends 'bottom' ? View : never }[ToolView];
export type SideView = Exclude<ToolView, BottomView>;

export const TOOL_WINDOWS: Record<ToolView, ToolWindow> = rows;

export const isBottom = (view: ToolView): view is BottomView => TOOL_WINDOWS[view].side === 'bottom';
