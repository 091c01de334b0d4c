///<reference types="svelte" />
;
  interface Props {
    /** "x" changes a width, "y" a height. */
    axis: 'x' | 'y';
    size: number;
    min: number;
    max: number;
    /** The region lies after the seam: moving right or down makes it smaller. */
    invert?: boolean;
    label: string;
    onresize: (size: number) => void;
    /** A drag has ended: now is the time to store. */
    oncommit?: () => void;
    /** Back to what it was at first. */
    onreset?: () => void;
    class?: string;
    style?: string;
  };function $$render() {



  let {
    axis,
    size,
    min,
    max,
    invert = false,
    label,
    onresize,
    oncommit,
    onreset,
    class: extra,
    style,
  }: Props = $props();

  const KEY_STEP = 16;

  let dragging = $state(false);
  let at = $state('50%');

  const top = $derived(Math.max(min, max));
  const clamp = (wanted: number) => Math.max(min, Math.min(wanted, top));
  const along = (event: PointerEvent) => (axis === 'x' ? event.clientX : event.clientY);

  function follow(event: PointerEvent, seam: HTMLElement) {
    const { left, top, width, height } = seam.getBoundingClientRect();
    const [position, length] = axis === 'x' ? [event.clientY - top, height] : [event.clientX - left, width];
    at = `${Math.max(0, Math.min(position, length))}px`;
  }

  function startDrag(event: PointerEvent) {
    if (event.button !== 0) return;
    event.preventDefault();
    const seam = event.currentTarget as HTMLElement;
    const [start, startSize, direction] = [along(event), size, invert ? -1 : 1];
    // Captured, the pointer keeps the seam's cursor wherever it runs, and nothing else answers it.
    try {
      seam.setPointerCapture(event.pointerId);
    } catch {
      // A pointer that is already gone cannot be captured; the window hears its moves anyway.
    }
    dragging = true;
    const ending = new AbortController();
    const { signal } = ending;
    const move = (next: PointerEvent) => {
      follow(next, seam);
      onresize(clamp(startSize + (along(next) - start) * direction));
    };
    const end = () => {
      ending.abort();
      dragging = false;
      oncommit?.();
    };
    addEventListener('pointermove', move, { signal });
    addEventListener('pointerup', end, { signal });
    addEventListener('pointercancel', end, { signal });
  }

  function onkeydown(event: KeyboardEvent) {
    // With these held a key belongs to the window.
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    const grow = axis === 'x' ? 'ArrowRight' : 'ArrowDown';
    const shrink = axis === 'x' ? 'ArrowLeft' : 'ArrowUp';
    if (event.key === grow || event.key === shrink) {
      const grows = (event.key === grow) !== invert;
      onresize(clamp(size + (grows ? KEY_STEP : -KEY_STEP)));
    } else if (event.key === 'Enter' && onreset) onreset();
    else return;
    event.preventDefault();
  }
;
async () => {



  { svelteHTML.createElement("div", {                           "class":['splitter', axis, extra, { dragging }],style,"role":`separator`,"tabindex":0,"aria-label":label,"aria-orientation":axis === 'x' ? 'vertical' : 'horizontal',"aria-valuenow":Math.round(size),"aria-valuemin":min,"aria-valuemax":Math.round(top),"onpointerdown":startDrag,"onpointermove":(event) => dragging || follow(event, event.currentTarget),"ondblclick":() => onreset?.(),"ondragstart":(event) => event.preventDefault(),onkeydown,});__sveltets_2_ensureType(String, Number, at); }


};
return { props: {} as any as Props, exports: {}, bindings: __sveltets_$$bindings(''), slots: {}, events: {} }}
const Splitter__SvelteComponent_ = __sveltets_2_fn_component($$render());
/*Ωignore_startΩ*/type Splitter__SvelteComponent_ = ReturnType<typeof Splitter__SvelteComponent_>;
/*Ωignore_endΩ*/export default Splitter__SvelteComponent_;