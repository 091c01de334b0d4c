/** The agents' figures as people read them. */
import type { LimitWindow, UsageTotals } from '../../shared/agent-usage.ts';
import { ago } from '../components/ago.ts';
import type { Tone } from '../components/tones.ts';

export type UsageShow = 'used' | 'left';

const MINUTES_A_DAY = 24 * 60;
const WEEK = 7 * MINUTES_A_DAY;

/** From 0.8 on one should know, from 0.9 on hurry. */
export function usageTone(share: number): Tone {
  return share >= 0.9 ? 'danger' : share >= 0.8 ? 'warn' : 'quiet';
}

export function formatShare(share: number, show: UsageShow): string {
  const used = Math.round(Math.min(1, Math.max(0, share)) * 100);
  return show === 'used' ? `${used}%` : `${100 - used}% left`;
}

export function formatCost(dollars: number): string {
  if (dollars > 0 && dollars < 0.005) return '<$0.01';
  if (dollars >= 10_000) return `$${Math.round(dollars).toLocaleString('en-US')}`;
  return `$${dollars.toFixed(2)}`;
}

/** "claude-sonnet-4-6" is "Sonnet 4.6"; names of others say it themselves. */
export function modelLabel(id: string): string {
  const [, family, version] = /^claude-([a-z]+)-(\d+(?:-\d+)?)$/.exec(id) ?? [];
  return family ? `${family[0]!.toUpperCase()}${family.slice(1)} ${version!.replace('-', '.')}` : id;
}

/** Once it has begun anew, nothing of it is used. */
export function windowNow(window: LimitWindow, now: number): LimitWindow {
  const isOver = window.resetsAt !== null && window.resetsAt <= now;
  return isOver ? { ...window, usedPercent: 0, resetsAt: null } : window;
}

export const planLabel = (plan: string): string =>
  plan
    .split('_')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');

export const tokensIn = ({ input, output, cacheWrite, cacheRead }: UsageTotals): number =>
  input + output + cacheWrite + cacheRead;

export function formatTokens(count: number): string {
  for (const [size, unit] of [
    [1e9, 'B'],
    [1e6, 'M'],
    [1e3, 'K'],
  ] as const) {
    if (count < size) continue;
    const value = count / size;
    return `${value < 10 ? value.toFixed(1).replace(/\.0$/, '') : Math.round(value)}${unit}`;
  }
  return String(Math.round(count));
}

/** "2h 40m", or "3d 4h". */
export function formatUntil(then: number, now: number): string {
  const minutes = Math.ceil((then - now) / 60_000);
  if (minutes <= 0) return 'now';
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  const [whole, rest] =
    hours < 24
      ? [`${hours}h`, minutes % 60 && `${minutes % 60}m`]
      : [`${Math.floor(hours / 24)}d`, hours % 24 && `${hours % 24}h`];
  return rest ? `${whole} ${rest}` : whole;
}

/** @param isShort as it stands beside the meter */
export function windowLabel(minutes: number | null, isShort: boolean): string {
  if (!minutes) return isShort ? 'limit' : 'Limit';
  if (minutes === WEEK) return isShort ? 'wk' : 'Weekly';
  if (minutes % MINUTES_A_DAY === 0) return `${minutes / MINUTES_A_DAY}d`;
  if (minutes % 60 === 0) return `${minutes / 60}${isShort ? 'h' : ' hours'}`;
  return `${minutes}m`;
}

/** When a limit begins anew, and how old that knowledge is. */
export function windowTitle(window: LimitWindow, limits: { plan: string | null; at: number }, now: number): string {
  const age = ago(limits.at, now);
  const parts = [
    window.resetsAt === null ? 'Reset' : `Resets in ${formatUntil(window.resetsAt, now)}`,
    ...(limits.plan ? [`${planLabel(limits.plan)} plan`] : []),
    age === 'now' ? 'Updated just now' : `Updated ${age}${/\d$/.test(age) ? '' : ' ago'}`,
  ];
  return `${parts.join('. ')}.`;
}
