/** For how long (ms) something may move: not at all for those who asked their system for that. */
export const moving = (duration: number): { duration: number } => ({
  duration: matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : duration,
});
