import type { Stage } from './selftest.ts';
import { autosave } from './stages/autosave.ts';
import { editor } from './stages/editor.ts';
import { findPopup } from './stages/find-popup.ts';
import { render } from './stages/render.ts';
import { searchSpeed } from './stages/search-speed.ts';
import { search } from './stages/search.ts';
import { workspace } from './stages/workspace.ts';

/** In the order in which they run, each on the window as the one before left it. */
export const stages: readonly Stage[] = [render, workspace, autosave, search, searchSpeed, findPopup, editor];
