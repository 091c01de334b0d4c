import type { Desktop } from '../desktop/desktop.ts';
import type { Push } from './channels/handlers.ts';
import type { Endings } from './endings.ts';

/** What every subject is given that builds its services itself. */
export interface Surroundings {
  desktop: Desktop;
  /** Tells the page. */
  push: Push;
  /** Says how something ends. */
  own: Endings['own'];
}
