/** How every benchmark speaks: one line for each figure, beside it the plain tool's for the same work. */

/**
 * @param {string} what @param {number} value @param {string} unit
 * @param {({ tool: string, value: number } | null)[]} others null: not installed here
 */
export function report(what, value, unit, ...others) {
  const shown = (figure) => `${figure < 10 ? figure.toFixed(2) : Math.round(figure).toLocaleString('en')} ${unit}`;
  const beside = others
    .filter((other) => other)
    .map((other) => `   ${other.tool}: ${shown(other.value)}, ${(value / other.value).toFixed(2)} times`);
  console.log(`${what}: ${shown(value)}${beside.join('')}`);
}

/** The value below which `share` of them lie: 0.95 is the 95th percentile. */
export function percentile(values, share) {
  const sorted = [...values].sort((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.ceil(sorted.length * share) - 1)];
}

/** How long a job takes, in milliseconds. */
export async function timed(job) {
  const started = performance.now();
  await job();
  return performance.now() - started;
}
