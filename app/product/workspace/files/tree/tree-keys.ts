/**
 * Turns a key press in a flattened tree into an action on one of its rows, without changing
 * anything itself. The tree's shape is read from the depths alone: a row's children follow it
 * directly and are deeper, and its parent is the nearest earlier row that is less deep.
 */
export type TreeRow = { readonly depth: number; readonly expandable: boolean; readonly expanded: boolean };
export type TreeAction = { readonly kind: "focus" | "expand" | "collapse" | "activate"; readonly index: number };

/** What a key does in a tree of which the rows are in view from top to bottom; null when it does nothing there. */
export function treeKeyAction(rows: readonly TreeRow[], focused: number, key: string): TreeAction | null {
  const row = rows[focused];
  if (!row) return null;
  // Null when the focus would stay or leave the list, as with ArrowUp or Home on row 0.
  const focus = (index: number): TreeAction | null =>
    index !== focused && rows[index] ? { kind: "focus", index } : null;
  switch (key) {
    case "ArrowDown":
      return focus(focused + 1);
    case "ArrowUp":
      return focus(focused - 1);
    case "Home":
      return focus(0);
    case "End":
      return focus(rows.length - 1);
    case "ArrowRight":
      if (!row.expandable) return null;
      if (!row.expanded) return { kind: "expand", index: focused };
      // An expanded folder that is empty or not yet listed has no deeper row after it, so the key
      // does nothing.
      return (rows[focused + 1]?.depth ?? 0) > row.depth ? focus(focused + 1) : null;
    case "ArrowLeft":
      if (row.expandable && row.expanded) return { kind: "collapse", index: focused };
      // At the top level the search gives -1, where there is no row, so the result is null.
      return focus(rows.slice(0, focused).findLastIndex(({ depth }) => depth < row.depth));
    case "Enter":
    case " ":
      return { kind: "activate", index: focused };
    default:
      return null;
  }
}
