/** How long (ms) an agent may take to say what it offers: what the others offer waits for it too. */
const PATIENCE = 5_000;

/** The answer, or what was known before when it is late or fails. It may still come, and be known the next time. */
export async function inTime<T>(answer: Promise<T>, lastKnown: () => T): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<T>((resolve) => (timer = setTimeout(() => resolve(lastKnown()), PATIENCE)));
  try {
    return await Promise.race([answer.catch(lastKnown), late]);
  } finally {
    clearTimeout(timer);
  }
}
