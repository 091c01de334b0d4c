import { platform } from '../platform.ts';
import { chordLabel } from './chords.ts';

/**
 * How this system writes keys, wherever they are shown: "mod+z" is ⌘Z on a Mac and Ctrl+Z elsewhere. Of keys that are
 * pressed one after the other, as in "shift shift", a blank stands between.
 */
export function keys(text: string): string {
  const mod = platform === 'mac' ? 'meta' : 'ctrl';
  const chords = text.split(' ').map((chord) => chordLabel(chord.replace('mod', mod), platform));
  return chords.join(platform === 'mac' ? '' : ' ');
}
