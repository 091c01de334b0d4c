const LOOK = `
  #ended {
    position: fixed; inset: auto 0 0; width: auto; min-height: var(--height-status, 24px); margin: 0; border: 0;
    padding: 2px 12px; align-items: center; gap: 12px;
    background: color-mix(in srgb, var(--danger, red) 24%, var(--frame, Canvas));
    color: var(--text-1, CanvasText); font: var(--type-small, 12px/16px sans-serif);
  }
  #ended:popover-open { display: flex }
  #ended button {
    padding: 2px 8px; border-radius: 6px; background: var(--accent, ButtonFace); color: var(--on-accent, ButtonText);
  }`;

/** What was loaded stays in use; a style may still be set, none may be fetched. */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'";

/**
 * Any user of this machine may answer at our port from now on. The page would run what it is given there, beside the texts
 * that it still holds.
 */
export function loadNothing(): void {
  const policy = document.createElement('meta');
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = POLICY;
  // Nowhere else does it hold.
  document.head.append(policy);
  // What was asked for before is asked for again where a connection was lost.
  stop();
}

/**
 * Says for good that nobody answers this page any more. It takes the place of the status bar and covers no text: what
 * the page still holds may stand nowhere else, and can be copied.
 */
export function sayThatItEnded(byAnother: boolean): void {
  loadNothing();
  const bar = document.createElement('div');
  const style = document.createElement('style');
  const words = document.createElement('span');
  const button = document.createElement('button');
  bar.id = 'ended';
  bar.popover = 'manual';
  bar.role = 'alert';
  style.textContent = LOOK;
  const name = document.title.split(', ').at(-1);
  words.textContent = byAnother
    ? `${name} is open in another window now. Nothing is saved from here.`
    : `${name} has ended, and nothing is saved any more: copy what you need. Start it again and open the address it prints.`;
  button.textContent = 'Use it here';
  button.onclick = () => location.reload();
  bar.append(style, words, ...(byAnother ? [button] : []));
  (document.body ?? document.documentElement).append(bar);
  bar.showPopover();
}
