import type { ChatEffort } from '../../shared/chats.ts';

/** How hard an agent is to think, in words. */
export const EFFORT_LABELS: Record<ChatEffort, string> = {
  none: 'None',
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra',
  max: 'Max',
  ultra: 'Ultra',
};
