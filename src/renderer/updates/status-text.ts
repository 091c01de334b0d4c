/** What Settings say of updates: what goes on comes before what was found last. */
import type { UpdateCheck, UpdateState } from '../../shared/updates.ts';

interface Known {
  state: UpdateState;
  checking: boolean;
  checked: UpdateCheck | null;
}

export function statusText({ state, checking, checked }: Known): string {
  if (state.kind === 'downloading') return `Downloading Tarvik ${state.version}, ${Math.round(state.progress * 100)}%`;
  if (state.kind === 'installing') return `Preparing Tarvik ${state.version}`;
  if (state.kind === 'ready') return `Tarvik ${state.version} installs when you quit.`;
  if (checking) return 'Checking…';
  if (state.kind === 'available') return `Tarvik ${state.version} is available.`;
  if (state.kind === 'failed') return state.reason;
  if (checked?.kind === 'current') return 'Tarvik is up to date.';
  return checked?.kind === 'failed' ? checked.reason : '';
}
