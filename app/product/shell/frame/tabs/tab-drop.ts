type Box = { left: number; right: number };

/** How many of the boxes lie with their middle to the left of x: the index at which something dropped there goes. */
export function tabInsertIndex(x: number, boxes: readonly Box[]): number {
  return boxes.filter(({ left, right }) => (left + right) / 2 < x).length;
}

/** Where the strip draws the line at which a tab would go, from the left edge of what holds the strip. */
export function dropLineAt(x: number, boxes: readonly Box[], strip: Box, container: Pick<Box, "left">): number {
  const edge = boxes[tabInsertIndex(x, boxes)]?.left ?? boxes.at(-1)?.right ?? strip.left;
  return Math.min(Math.max(edge, strip.left), strip.right) - container.left;
}
