/**
 * Done when a shell says something, its prompt as a rule, or after so many milliseconds: what is typed before the
 * prompt would stand above it. Ask right after the shell was made, for nothing said before counts.
 */
export function firstOutput(id: string, timeout: number): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      unsubscribe();
      resolve();
    };
    const timer = setTimeout(finish, timeout);
    const unsubscribe = tarvik.terminal.onData((session) => session === id && finish());
  });
}
