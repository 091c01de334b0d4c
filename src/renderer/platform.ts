/** Whose habits the keys and their names follow. */
export type Platform = 'mac' | 'other';

export const platform: Platform = tarvik.platform === 'darwin' ? 'mac' : 'other';
