/** Nobody draws a page that is out of sight, and its frame must have its height before it is scrolled into view. */
const UNSEEN_MS = 50;

/** Reports how high the content of the page is: at most once a frame, and only what is new. */
export function reportHeight(measure: () => number, watched: Element, report: (height: number) => void): void {
  let last = -1;
  let frame = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const run = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    timer = undefined;
    const height = Math.ceil(measure());
    if (height !== last) report(height);
    last = height;
  };
  const schedule = () => {
    if (timer !== undefined) return;
    frame = requestAnimationFrame(run);
    timer = setTimeout(run, UNSEEN_MS);
  };
  new ResizeObserver(schedule).observe(watched);
  // Out of sight only these are told.
  const changes = { subtree: true, childList: true, attributes: true, characterData: true };
  new MutationObserver(schedule).observe(document, changes);
  addEventListener("resize", schedule);
  addEventListener("load", schedule);
  schedule();
}
