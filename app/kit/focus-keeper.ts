import { useEventListener } from "@vueuse/core";

const FOCUSABLE =
  "a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex]:not([tabindex='-1']), [contenteditable='true']";
/** Whoever worked in one of these does not go on in another. */
const REGION = "main, nav, aside, [role=dialog], [role=alertdialog], [role=menu]";
/** The name of a page. Threads say themselves where one goes on in them. */
const PAGE_NAME = "main:not([role=tabpanel] *) h1";
/** More than a removed row holds. */
const REACH = 8;

/**
 * The browser drops the focus when its element goes, and whoever works by keyboard begins again at the top of the window.
 * Here it goes to what is nearest, and from a page that was left to the name of the next one.
 */
export function useFocusKeeper(): void {
  let isKeyDown = false;
  const release = () => {
    isKeyDown = false;
  };
  useEventListener(window, "keydown", () => (isKeyDown = true), { capture: true });
  useEventListener(window, "keyup", release, { capture: true });
  useEventListener(window, "blur", release);

  useEventListener(document, "focusout", ({ target, relatedTarget }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return;
    const nearby = nearestTo(target);
    const goOn = () => {
      if (document.activeElement !== document.body) return;
      const isPageLeft = target.closest("[inert]") !== null;
      if (target.isConnected && !isPageLeft) return;
      // Only what the Tab key reaches: the handle of a pane is no place to go on.
      const isPlace = (element: HTMLElement) =>
        element.isConnected && element.tabIndex >= 0 && element.checkVisibility();
      const next = isPageLeft ? null : nearby.find(isPlace);
      // The nearest one may still be far from what is in view: whoever reads there has not asked to leave.
      if (next) next.focus({ preventScroll: true });
      else focusPageName();
    };
    setTimeout(() => {
      // What gets the focus before the key is up would take it for its own.
      if (isKeyDown) window.addEventListener("keyup", () => setTimeout(goOn), { once: true });
      else goOn();
    });
  });
}

function focusPageName(): void {
  const name = document.querySelector<HTMLElement>(PAGE_NAME);
  name?.setAttribute("tabindex", "-1");
  // A page that the person comes back to is where they left it.
  name?.focus({ preventScroll: true });
}

/** What follows an element first, then what stands before it. */
function nearestTo(element: HTMLElement): HTMLElement[] {
  const region = element.parentElement?.closest(REGION) ?? document.body;
  const walker = document.createTreeWalker(region, NodeFilter.SHOW_ELEMENT, (node) =>
    (node as Element).matches(FOCUSABLE) ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP,
  );
  const found: HTMLElement[] = [];
  for (const step of ["nextNode", "previousNode"] as const) {
    walker.currentNode = element;
    for (let left = REACH; left > 0 && walker[step](); left--) found.push(walker.currentNode as HTMLElement);
  }
  return found;
}
