/** What the tools promise agents, in their descriptions and in what they do. */

/** The longest side of a screenshot, in pixels. */
export const MAX_SCREENSHOT_SIDE = 1_280;
/** The most that an agent may ask a tool to wait. */
export const MAX_WAIT_SECONDS = 600;
/** How long a run is waited for when nothing is asked. */
export const RUN_WAIT_SECONDS = 50;
export const DEFAULT_LOG_LINES = 60;
export const MAX_LOG_LINES = 500;
