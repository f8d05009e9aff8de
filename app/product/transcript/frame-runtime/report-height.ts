/** Reports how high the content of the page is: at most once a frame, and only what is new. */
export function reportHeight(measure: () => number, watched: Element, report: (height: number) => void): void {
  let last = -1;
  let scheduled = false;
  const schedule = () => {
    if (scheduled) return;
    scheduled = true;
    requestAnimationFrame(() => {
      scheduled = false;
      const height = Math.ceil(measure());
      if (height !== last) report(height);
      last = height;
    });
  };
  new ResizeObserver(schedule).observe(watched);
  addEventListener("resize", schedule);
  addEventListener("load", schedule);
  schedule();
}
