import type { Point, Rect, Size } from "../types.ts";

/** The world of a page in which only our own script runs, and the function with which that script reports. */
export const REPORTER_WORLD = "tarnwick";
export const REPORT = "tarnwickReport";

/** The page itself wants to leave for the address. */
export type LeavingReport = { leaving: string };
export type PageReport =
  | { title: string }
  | { cursor: Point }
  | { focused: boolean }
  | { bounds: Rect; content: Size; zoom: number; workArea: Rect };

/**
 * Tells what the DevTools protocol does not. That a page wants to leave is heard only when the page itself does, not a
 * frame of another origin within it. Chromium asks the person about addresses of foreign schemes, and the page hears no
 * clicks after that, so the script stops such navigations. The cursor is known while it is over a page or drags something
 * from one.
 */
export const REPORTER = `(() => {
  if (window !== window.top) return;
  const tell = (report) => ${REPORT}(JSON.stringify(report));

  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || event.downloadRequest !== null) return;
    tell({ leaving: url });
    if (!/^https?:/i.test(url)) event.preventDefault();
  });

  // The person's zoom makes the page's pixels larger, the window's stay as they are.
  const zooms = [0.25, 1 / 3, 0.5, 2 / 3, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];
  const nearest = (ratio) => zooms.reduce((a, b) => (Math.abs(b - ratio) < Math.abs(a - ratio) ? b : a));
  const view = () => {
    tell({ focused: document.hasFocus() });
    // A window that opens or is put away has no size worth the name.
    if (outerWidth < 50) return;
    const zoom = nearest(outerWidth / innerWidth);
    tell({
      bounds: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      content: { width: Math.round(innerWidth * zoom), height: Math.round(innerHeight * zoom) },
      zoom,
      workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    });
  };
  // A frame of the page takes the focus after the page has lost it.
  for (const name of ["load", "focus", "blur", "resize", "visibilitychange", "pointerdown"]) {
    addEventListener(name, ({ target }) => {
      if (name !== "load" || target === document) setTimeout(view);
    }, true);
  }
  for (const name of ["pointerdown", "drag", "dragover", "dragend"]) {
    addEventListener(name, ({ screenX: x, screenY: y }) => tell({ cursor: { x, y } }), true);
  }

  let title;
  const tellTitle = () => {
    if (document.title !== title) tell({ title: (title = document.title) });
  };
  addEventListener("DOMContentLoaded", () => {
    view();
    tellTitle();
    new MutationObserver(tellTitle).observe(document.head, { subtree: true, childList: true, characterData: true });
  });
})()`;
