/** Gives the keyboard to what a pane shows: its editor, its shell, or the first thing to do in an empty one. */
export function enterPane(groupId: string): void {
  const body = document.querySelector(`[data-pane-group="${groupId}"] [data-pane-body]`);
  const targets = [...(body?.querySelectorAll<HTMLElement>('textarea, button') ?? [])];
  targets.find((target) => !target.closest('[inert]'))?.focus({ preventScroll: true });
}
