/**
 * Another browser of the person's shows the page: its window is none of ours, and only what is pasted into a page may
 * that read without a question.
 */
export const inForeignBrowser = document.documentElement.dataset.window === 'foreign';
