/** Whose habits the keys and their names follow. */
export type Platform = 'mac' | 'other';

// Tests of plain functions run without the program.
export const platform: Platform = globalThis.tarvik?.platform === 'darwin' ? 'mac' : 'other';
