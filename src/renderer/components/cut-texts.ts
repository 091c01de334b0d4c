/** While the pointer is on a text that is cut, its title says the whole, unless something around it has a title. */
export function tellCutTexts(): void {
  let told: HTMLElement | null = null;
  document.addEventListener('pointerover', ({ target }) => {
    if (!(target instanceof Element) || told?.contains(target)) return;
    told?.removeAttribute('title');
    told = null;
    // A name that keeps its end is cut inside.
    const texts: HTMLElement[] = [];
    for (let at = target.closest<HTMLElement>('.cut'); at; at = at.parentElement!.closest<HTMLElement>('.cut'))
      texts.push(at);
    const whole = texts.at(-1);
    if (!whole || !texts.some(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)) return;
    if (whole.closest('[title]:not([title=""])') || target.closest('[title]:not([title=""])')) return;
    whole.title = whole.textContent;
    told = whole;
  });
}
