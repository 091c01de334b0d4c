/** For tests of components: what the page of a unit test, which has no layout, leaves out. */
const nothing = () => {};

globalThis.ResizeObserver ??= class {
  observe = nothing;
  unobserve = nothing;
  disconnect = nothing;
};
globalThis.IntersectionObserver ??= class {
  observe = nothing;
  disconnect = nothing;
} as unknown as typeof IntersectionObserver;
globalThis.CSS ??= { escape: (text: string) => text.replace(/[^\w-]/g, '\\$&') } as typeof CSS;
Element.prototype.scrollIntoView ??= nothing;
Element.prototype.checkVisibility ??= () => true;
HTMLElement.prototype.showPopover ??= nothing;
HTMLDialogElement.prototype.showModal ??= function (this: HTMLDialogElement) {
  this.open = true;
};
