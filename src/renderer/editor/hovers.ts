/**
 * The newest editor of the page provides the hovers of all. One inside a diff view takes them along when it goes, and
 * whatever asks for one afterwards fails: suggestions stay empty, and closed panes on screen.
 */
import {
  getDefaultHoverDelegate,
  setHoverDelegateFactory,
} from 'monaco-editor/base/browser/ui/hover/hoverDelegateFactory.js';
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js';
import { WorkbenchHoverDelegate } from 'monaco-editor/platform/hover/browser/hover.js';
import { IInstantiationService } from 'monaco-editor/platform/instantiation/common/instantiation.js';

/** Call it after a diff view was made: the page itself provides them again. */
export function keepHovers(): void {
  const services = StandaloneServices.get(IInstantiationService);
  setHoverDelegateFactory((placement, instantHover) =>
    services.createInstance(WorkbenchHoverDelegate, placement, { instantHover }, {}),
  );
  // These two are made once, and for good.
  getDefaultHoverDelegate('mouse');
  getDefaultHoverDelegate('element');
}
