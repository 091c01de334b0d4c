/** How every benchmark speaks: one line for each figure, beside it the plain tool's for the same work. */

/** @param {string} what @param {number} value @param {string} unit @param {{ tool: string, value: number }} [plain] */
export function report(what, value, unit, plain) {
  const shown = (figure) => `${figure < 10 ? figure.toFixed(2) : Math.round(figure).toLocaleString('en')} ${unit}`;
  const beside = plain ? `   ${plain.tool}: ${shown(plain.value)}, ${(value / plain.value).toFixed(2)} times` : '';
  console.log(`${what}: ${shown(value)}${beside}`);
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
