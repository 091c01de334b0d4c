/**
 * The picture library, which is large: a window need not wait for it. It writes its own place into the environment,
 * from which every shell and every build would take it.
 */
export async function loadSharp() {
  const before = process.env.VIPSHOME;
  const { default: sharp } = await import('sharp');
  if (before === undefined) delete process.env.VIPSHOME;
  return sharp;
}
