const MATCH = "find";
const ACTIVE = "find-active";

/** Paints matches without a change to the page. The paint belongs to the document: panes beside each other share it. */
export function createFindPaint() {
  let painted: { name: string; range: Range }[] = [];

  function clear(): void {
    for (const { name, range } of painted) CSS.highlights.get(name)?.delete(range);
    painted = [];
  }
  function add(name: string, range: Range, priority: number): void {
    let highlight = CSS.highlights.get(name);
    if (!highlight) {
      highlight = new Highlight();
      highlight.priority = priority;
      CSS.highlights.set(name, highlight);
    }
    highlight.add(range);
    painted.push({ name, range });
  }

  return {
    paint(matches: readonly Range[], active: Range | undefined): void {
      clear();
      for (const range of matches) add(MATCH, range, 0);
      if (active) add(ACTIVE, active, 1);
    },
    clear,
  };
}
