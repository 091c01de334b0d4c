/** Whose habits the keys and their names follow. */
export type Platform = 'mac' | 'other';

/** A browser of the person's own, not our window: only what is pasted into a page may it read without a question. */
export const inForeignBrowser = document.documentElement.dataset.window === 'foreign';

export const platform: Platform = tarvik.platform === 'darwin' ? 'mac' : 'other';
