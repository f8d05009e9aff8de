/** What Alpine adds to a component: the element that names it, and a wait for the next change of the page. */
type Placed = { $root: HTMLElement; $nextTick(): Promise<void> };

/** A component that markup names in `x-data`. */
export const component = <State extends object>(state: State & ThisType<State & Placed>): State => state;

/** An argument of a component as a whole number. Markup may pass anything. */
export function wholeNumber(value: unknown, fallback: number): number {
  const number = Number.parseInt(String(value), 10);
  return Math.max(1, Number.isNaN(number) ? fallback : number);
}

export function emit(element: Element, name: string, detail: object = {}): void {
  element.dispatchEvent(new CustomEvent(name, { detail, bubbles: true }));
}

let ids = 0;
/** The element's id. It gets one if it has none. */
export function idOf(element: Element, prefix: "tab" | "panel" | "dialog" | "dialog-title"): string {
  element.id ||= `tw-${prefix}-${++ids}`;
  return element.id;
}

export function setAttributes(element: Element, attributes: Record<string, string>): void {
  for (const [name, value] of Object.entries(attributes)) {
    // An attribute written again is a change of the page too, which would call for the next.
    if (element.getAttribute(name) !== value) element.setAttribute(name, value);
  }
}

/** The elements with the attribute that are the component's, and not those of another of its kind inside it. */
export const ownElements = (root: Element, kind: "twTabs" | "twModal", attribute: string): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(`[${attribute}]`)].filter(
    ({ parentElement }) => parentElement!.closest(`[x-data*="${kind}"]`) === root,
  );

/** Calls back when elements come into or leave the given one. */
export function watchElements(element: Element, changed: () => void): () => void {
  const observer = new MutationObserver(changed);
  observer.observe(element, { subtree: true, childList: true });
  return () => observer.disconnect();
}
