/**
 * The states a small sign can tell: its class sets `--tone`. `quiet` is off or nothing yet; a word or an icon
 * beside the colour always says the same.
 */
export type Tone = 'accent' | 'ok' | 'info' | 'warn' | 'danger' | 'merged' | 'quiet';
