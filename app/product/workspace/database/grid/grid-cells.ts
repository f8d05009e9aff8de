import type { CellTarget } from "../rows/edit-state.ts";

const CELL = "[data-grid-cell]";

/** What the attribute `data-grid-cell` says of a cell. */
export const gridCellId = ({ rowKey, draftId }: CellTarget, column: string): string =>
  JSON.stringify(rowKey === undefined ? ["new", draftId, column] : ["row", rowKey, column]);

const cellsOf = (row: Element) => [...row.querySelectorAll<HTMLElement>(CELL)];

/** The cell that a key leads to. */
export function nextGridCell(cell: HTMLElement, key: string): HTMLElement | null {
  const row = cell.closest("tr")!;
  const cells = cellsOf(row);
  const at = cells.indexOf(cell);
  const other = (target: HTMLElement | undefined) => (target && target !== cell ? target : null);
  switch (key) {
    case "ArrowLeft":
      return cells[at - 1] ?? null;
    case "ArrowRight":
      return cells[at + 1] ?? null;
    case "Home":
      return other(cells[0]);
    case "End":
      return other(cells.at(-1));
    case "ArrowUp":
    case "ArrowDown": {
      const rows = [...row.closest("table")!.rows].filter((each) => each.querySelector(CELL));
      const next = rows[rows.indexOf(row) + (key === "ArrowDown" ? 1 : -1)];
      const across = next ? cellsOf(next) : [];
      return across[at] ?? across.at(-1) ?? null;
    }
    default:
      return null;
  }
}

/** Cells that were left out of the table stand beside this one, so that a key could skip them. */
export function isBesideGap(cell: HTMLElement): boolean {
  const row = cell.closest("tr")!;
  const around = [cell, row].flatMap((each) => [each.previousElementSibling, each.nextElementSibling]);
  return around.some((each) => each?.hasAttribute("data-gap"));
}
