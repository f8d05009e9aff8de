import { expect, test } from "vitest";
import type { WorkspaceSurface } from "../tools.ts";
import { parseStoredWorkspaceGrid, storedForm } from "./stored-grid.ts";
import {
  close,
  defaultWorkspaceGrid,
  maximize,
  move,
  normalizeWorkspaceGrid,
  open,
  resizeColumns,
  resizeRowStack,
  split,
  type WorkspaceGrid,
} from "./workspace-grid.ts";

/** "changes*files 0.6 terminal 0.4 / logs": rows part at the slash, a star follows the tab in view. */
function gridOf(text: string, main = 0): WorkspaceGrid {
  const rows = text.split(" / ").map((row, rowIndex, all) => ({
    id: `row-${rowIndex}`,
    size: 1 / all.length,
    panes: row.split(" ").map((pane, paneIndex, panes) => {
      const tabs = pane.split(/[*,]/).filter(Boolean) as WorkspaceSurface[];
      const active = (pane.split("*")[0]!.split(",").at(-1) || tabs[0]) as WorkspaceSurface;
      return { id: `pane-${rowIndex}-${paneIndex}`, tabs, active, size: 1 / panes.length };
    }),
  }));
  const panes = rows.flatMap(({ panes }) => panes);
  return { rows, mainPaneId: panes[main]!.id, maximizedPaneId: null, anchored: false };
}
const textOf = ({ rows }: WorkspaceGrid): string =>
  rows
    .map(({ panes }) =>
      panes.map(({ tabs, active }) => tabs.map((tab) => (tab === active ? `${tab}*` : tab)).join(",")).join(" "),
    )
    .join(" / ");
const mainOf = (grid: WorkspaceGrid) =>
  grid.rows.flatMap(({ panes }) => panes).find(({ id }) => id === grid.mainPaneId)?.active;

test("a tool opens in the main pane, and only once", () => {
  const first = open(defaultWorkspaceGrid(false), "changes");
  expect([textOf(first), mainOf(first)]).toEqual(["changes*", "changes"]);
  const second = open(first, "files");
  expect(textOf(second)).toBe("changes,files*");
  expect(textOf(open(second, "changes"))).toBe("changes*,files");
  const beside = open(gridOf("changes* files*", 0), "files");
  expect([textOf(beside), mainOf(beside)]).toEqual(["changes* files*", "files"]);
});

test.each([
  ["changes*files", "changes", "pane-0-0", "right", "files* changes*"],
  ["changes*files", "changes", "pane-0-0", "top", "changes* / files*"],
  ["changes*files", "files", "pane-0-0", "center", "changes,files*"],
  ["changes* files*", "changes", "pane-0-1", "center", "files,changes*"],
  ["changes* / files*", "files", "pane-0-0", "left", "files* changes*"],
  // Nothing to part from, or to go to.
  ["changes*", "changes", "pane-0-0", "left", "changes*"],
  ["changes*", "changes", "pane-9", "left", "changes*"],
] as const)("%s: %s goes to %s, %s", (before, tool, pane, zone, after) => {
  expect(textOf(move(gridOf(before), tool, pane, zone))).toBe(after);
});

test("what is left takes the room", () => {
  const top = move(gridOf("changes*files"), "files", "pane-0-0", "bottom");
  expect(top.rows.map(({ size }) => size)).toEqual([0.5, 0.5]);
  expect(close(top, "files").rows.map(({ size }) => size)).toEqual([1]);
  const three = split(gridOf("changes* files*"), "terminal");
  expect(three.rows[0]!.panes.map(({ size }) => size)).toEqual([1 / 3, 1 / 3, 1 / 3]);
  expect(close(gridOf("changes*"), "changes")).toMatchObject({ rows: [], mainPaneId: null });
  const anchored = close({ ...gridOf("changes*"), anchored: true }, "changes");
  expect([textOf(anchored), mainOf(anchored)]).toEqual(["conversation*", "conversation"]);
});

test("closing the tab in view shows the one before it", () => {
  expect(textOf(close(gridOf("changes,files*terminal"), "files"))).toBe("changes*,terminal");
  expect(textOf(close(gridOf("changes*files"), "changes"))).toBe("files*");
});

test("two panes trade room within what both need", () => {
  const shares = (change: number, least?: { before: number; after: number }) =>
    resizeColumns(gridOf("changes* files*"), "row-0", "pane-0-0", change, least).rows[0]!.panes.map(({ size }) => size);
  expect(shares(0.1)).toEqual([0.6, 0.4]);
  expect(shares(9)).toEqual([0.88, 0.12]);
  expect(shares(-9, { before: 0.3, after: 0.1 })).toEqual([0.3, 0.7]);
  expect(shares(0.1, { before: 0.6, after: 0.6 })).toEqual([0.5, 0.5]);
  const rows = resizeRowStack(gridOf("changes* / files*"), "row-0", 0.25);
  expect(rows.rows.map(({ size }) => size)).toEqual([0.75, 0.25]);
});

test("shares add up again", () => {
  const grid = gridOf("changes* / files* / terminal*");
  const sized = (...sizes: number[]) =>
    normalizeWorkspaceGrid({
      ...grid,
      rows: grid.rows.map((row, index) => ({ ...row, size: sizes[index]! })),
    }).rows.map(({ size }) => size);
  expect(sized(2, 2, 0)).toEqual([0.5, 0.5, 0]);
  expect(sized(3, -5, 1)).toEqual([0.75, 0, 0.25]);
  expect(sized(0, 0, 0)).toEqual([0, 0, 0]);
});

test("a stored grid comes back whole or not at all", () => {
  const grid = maximize(gridOf("changes*files terminal* / logs*", 1), "pane-1-0");
  const stored = JSON.parse(JSON.stringify(storedForm(grid)));
  const restored = parseStoredWorkspaceGrid(stored, false)!;
  expect([textOf(restored), mainOf(restored)]).toEqual([textOf(grid), "terminal"]);
  expect(restored.maximizedPaneId).toBe(restored.rows[1]!.panes[0]!.id);

  const pane = { id: "a", tabs: ["changes"], active: "changes", size: 1 };
  const with_ = (panes: unknown[], rest = {}) => ({
    rows: [{ panes, size: 1 }],
    mainPaneId: "a",
    maximizedPaneId: null,
    ...rest,
  });
  expect(parseStoredWorkspaceGrid(with_([pane], { maximizedPaneId: "gone" }), false)).toMatchObject({
    maximizedPaneId: null,
  });
  for (const broken of [
    null,
    { rows: {} },
    with_([]),
    with_([pane, { ...pane, id: "b" }]),
    with_([{ ...pane, tabs: ["changes", "music"] }]),
    with_([{ ...pane, tabs: [] }]),
    with_([{ ...pane, active: "files" }]),
    with_([pane], { mainPaneId: "gone" }),
    with_([{ ...pane, size: "1" }]),
  ])
    expect(parseStoredWorkspaceGrid(broken, false)).toBeNull();
});
