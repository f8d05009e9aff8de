const HANDLE_PX = 4;
const MIN_PANE_PX = 320;

/** Where a pane stands across the area; `share` is the left pane's part of a split, in percent. */
export function panePosition(shown: readonly string[], threadId: string, share: number): Record<string, string> {
  const index = shown.indexOf(threadId);
  if (index < 0) return {};
  if (shown.length === 1) return { left: "0", right: "0" };
  const left = `(100% - ${HANDLE_PX}px) * ${share / 100}`;
  return index === 0 ? { left: "0", width: `calc(${left})` } : { left: `calc(${left} + ${HANDLE_PX}px)`, right: "0" };
}

/** The least share of a pane in percent. Where two don't fit, each has half. */
export function minPaneShare(areaWidth: number): number {
  return Math.min(50, (MIN_PANE_PX / Math.max(1, areaWidth)) * 100);
}
