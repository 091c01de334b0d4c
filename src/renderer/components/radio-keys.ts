/** For every button of a group with the role "radio": the arrow keys move the choice, and the keyboard with it. */
export function moveChoice(event: KeyboardEvent): void {
  const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const from = event.currentTarget as HTMLElement;
  const choices = [...(from.parentElement?.querySelectorAll<HTMLElement>('[role=radio]:enabled') ?? [])];
  const next = choices.at((choices.indexOf(from) + step) % choices.length);
  next?.focus();
  next?.click();
}
