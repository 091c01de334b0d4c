/**
 * Done when a shell says something, its prompt as a rule, or after so many milliseconds: what is typed before the
 * prompt would stand above it. Ask right after the shell was made, for nothing said before counts.
 */
export function firstOutput(id: string, timeout: number): Promise<void> {
  const { terminal } = tarvik;
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      for (const unsubscribe of subscriptions) unsubscribe();
      resolve();
    };
    const timer = setTimeout(finish, timeout);
    const hear = (session: string) => session === id && finish();
    // A shell that no view shows says only how much it printed, and one that comes into view shows it at once.
    const subscriptions = [
      terminal.onData(hear),
      terminal.onQuiet(hear),
      terminal.onSnapshot((session, { data }) => data.trim() && hear(session)),
    ];
  });
}
