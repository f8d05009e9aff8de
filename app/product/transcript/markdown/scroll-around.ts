/**
 * Keeps the scroll position steady while an element's content is replaced. Calling
 * preserveScrollAround measures the element, holds its height and listens for input; the caller
 * then changes the content and calls finish, or cancel to give up. Whichever comes first ends the
 * listening and restores the styles, and later calls do nothing.
 */
type Measured = { top: number; height: number };

export type ScrollKeeping = {
  /** The new content is in place: puts what the reader sees back where it was. */
  finish(): void;
  cancel(): void;
};

/** Keeps the reader's place while a block is drawn again, which may leave it without height for a moment. */
export function preserveScrollAround(element: HTMLElement): ScrollKeeping {
  const scroller = scrollerOf(element);
  const start = scroller.scrollTop;
  const before = measure(element, scroller);
  const wasAbove = before.top + before.height <= start;
  // Two pixels of slack, because scrollTop may be fractional while the other two are rounded.
  const wasAtEnd = scroller.scrollHeight - scroller.clientHeight - start <= 2;

  let hasScrolled = false;
  const listening = new AbortController();
  const { signal } = listening;
  const note = () => {
    hasScrolled = true;
  };
  // After any such input the reader's own position counts, and finish no longer sets one.
  for (const kind of ["wheel", "touchstart", "pointerdown"]) {
    scroller.addEventListener(kind, note, { passive: true, signal });
  }
  window.addEventListener("keydown", note, { signal });

  const { minHeight, overflowAnchor } = element.style;
  // An emptied block would otherwise shorten the content, and the browser would pull scrollTop
  // back with it.
  if (before.height > 0) element.style.minHeight = `${Math.ceil(before.height)}px`;
  // The browser's own anchoring would move the position on top of the correction in finish.
  element.style.overflowAnchor = "none";

  const end = (settle: () => void) => () => {
    if (signal.aborted) return;
    listening.abort();
    settle();
    element.style.overflowAnchor = overflowAnchor;
  };
  const release = () => {
    element.style.minHeight = minHeight;
  };
  return {
    cancel: end(release),
    finish: end(() => {
      const lowest = () => Math.max(0, scroller.scrollHeight - scroller.clientHeight);
      // Going back to the old position first lets the second measurement be compared with the
      // first.
      if (!hasScrolled) scroller.scrollTop = wasAtEnd ? lowest() : start;
      release();
      if (hasScrolled || !element.isConnected || !scroller.isConnected) return;
      const now = measure(element, scroller);
      // With wasAbove, a block that grows from 200 to 260 pixels under an unmoved top shifts the
      // position by 60; otherwise only the movement of its top counts.
      const moved = now.top - before.top + (wasAbove ? now.height - before.height : 0);
      scroller.scrollTop = wasAtEnd ? lowest() : Math.min(lowest(), Math.max(0, start + moved));
    }),
  };
}

function scrollerOf(element: HTMLElement): HTMLElement {
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (/auto|scroll|overlay/.test(getComputedStyle(around).overflowY)) return around;
  }
  return document.documentElement;
}

function measure(element: HTMLElement, scroller: HTMLElement): Measured {
  const { top, height } = element.getBoundingClientRect();
  return { top: top - scroller.getBoundingClientRect().top + scroller.scrollTop, height };
}
