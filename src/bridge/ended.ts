const LOOK = `
  #ended {
    position: fixed; inset: 0; width: 100%; height: 100%; max-width: none; max-height: none; margin: 0; padding: 0;
    border: 0; place-content: center; justify-items: center; gap: 16px;
    background: var(--surface, Canvas); color: var(--text, CanvasText); font: var(--type-body, 13px/20px sans-serif);
  }
  #ended[open] { display: grid }
  #ended button {
    height: 32px; padding: 0 14px; border-radius: 8px; background: var(--accent, ButtonFace);
    color: var(--on-accent, ButtonText); font-weight: 500;
  }`;

/** Covers a page that nobody answers any more, so that no one goes on working in it. */
export function sayThatItEnded(byAnother: boolean): void {
  const cover = document.createElement('dialog');
  const style = document.createElement('style');
  const words = document.createElement('p');
  const button = document.createElement('button');
  cover.id = 'ended';
  style.textContent = LOOK;
  const name = document.title.split(', ').at(-1);
  words.textContent = byAnother
    ? `${name} is open in another window now.`
    : `${name} has ended. Start it again and open the address it prints.`;
  button.textContent = 'Use it here';
  button.onclick = () => location.reload();
  cover.oncancel = (event) => event.preventDefault();
  cover.append(style, words, ...(byAnother ? [button] : []));
  (document.body ?? document.documentElement).append(cover);
  cover.showModal();
}
