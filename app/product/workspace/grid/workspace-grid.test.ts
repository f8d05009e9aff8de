/*
 * Checks the grid operations, the fitting of panes to a width and the stored form, mostly on grids
 * written as short text. One helper builds a grid from such text with predictable ids, another
 * turns a grid back into text, and a third names the tool in view in the main pane. Comparing text
 * leaves out ids and sizes, so tests that care about shares read them separately.
 */
import { expect, test } from "vitest";
import type { WorkspaceSurface } from "../tools.ts";
import { fittedPanes, pulledWidths } from "./fitted-panes.ts";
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
  type WorkspacePane,
} from "./workspace-grid.ts";

/** "changes*files 0.6 terminal 0.4 / logs": rows part at the slash, a star follows the tab in view. */
function gridOf(text: string, main = 0): WorkspaceGrid {
  // Ids count from zero, so the second pane of the first row is "pane-0-1". Rows share the height
  // equally, and panes the width of their row.
  const rows = text.split(" / ").map((row, rowIndex, all) => ({
    id: `row-${rowIndex}`,
    size: 1 / all.length,
    panes: row.split(" ").map((pane, paneIndex, panes) => {
      // A star at the end leaves an empty piece, as in "files*", which the filter drops.
      const tabs = pane.split(/[*,]/).filter(Boolean) as WorkspaceSurface[];
      // The last name before the star is in view: "changes,files*terminal" gives "changes,files"
      // and so files.
      const active = (pane.split("*")[0]!.split(",").at(-1) || tabs[0]) as WorkspaceSurface;
      return { id: `pane-${rowIndex}-${paneIndex}`, tabs, active, size: 1 / panes.length };
    }),
  }));
  // The main pane is counted through all rows, so 1 in "changes*files terminal* / logs*" means
  // terminal.
  const panes = rows.flatMap(({ panes }) => panes);
  return { rows, mainPaneId: panes[main]!.id, maximizedPaneId: null, anchored: false };
}
/**
 * Always puts a comma between tabs, so "changes*files" reads back as "changes*,files".
 */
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
  // A tool that already has a tab elsewhere isn't moved; its pane becomes the main one instead.
  const beside = open(gridOf("changes* files*", 0), "files");
  expect([textOf(beside), mainOf(beside)]).toEqual(["changes* files*", "files"]);
});

// Columns are the grid before, the tool, the pane it is dropped on, the zone and the grid after.
// In the fifth case the second row loses its only pane and goes away with it.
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
  // The new pane gets the average width, 0.5, so the shares sum to 1.5 and normalizing makes each
  // one 1/3.
  const three = split(gridOf("changes* files*"), "terminal");
  expect(three.rows[0]!.panes.map(({ size }) => size)).toEqual([1 / 3, 1 / 3, 1 / 3]);
  expect(close(gridOf("changes*"), "changes")).toMatchObject({ rows: [], mainPaneId: null });
  // An anchored grid can't end up empty, so closing its last tool brings in a pane with the
  // conversation.
  const anchored = close({ ...gridOf("changes*"), anchored: true }, "changes");
  expect([textOf(anchored), mainOf(anchored)]).toEqual(["conversation*", "conversation"]);
});

test("closing the tab in view shows the one before it", () => {
  expect(textOf(close(gridOf("changes,files*terminal"), "files"))).toBe("changes*,terminal");
  // The first tab has none before it, so the one that moves into its place is shown.
  expect(textOf(close(gridOf("changes*files"), "changes"))).toBe("files*");
});

// The numbers are the pull in pixels, the width the row may still gain, and the widths expected.
test.each([
  ["within what the other can spare", 100, 0, [500, 300]],
  ["and the row gets wider for more than that", 300, 1_000, [700, 300]],
  ["as far as it can", 300, 50, [550, 300]],
  ["to the left", -300, 0, [300, 500]],
])("the line between two panes moves %s", (_, px, spare, widths) => {
  // Each pane is 400 wide and can give up 100. A pull of 300 thus takes 100 from the neighbour and
  // asks the row for 200 more: with enough spare the first pane reaches 700, with only 50 it stops
  // at 550.
  const least = 300;
  const panes = [
    { id: "pane-0-0", width: 400, least },
    { id: "pane-0-1", width: 400, least },
  ];
  const pulled = pulledWidths(panes, ["pane-0-0", "pane-0-1"], px, (more) => Math.min(more, spare));
  expect([...pulled.values()]).toEqual(widths);
  const { panes: resized } = resizeColumns(gridOf("changes* files*"), "row-0", pulled).rows[0]!;
  // Sizes are shares of the row, so they are multiplied by the total width to compare pixels, and
  // loosely because of rounding in the division.
  expect(resized.map(({ size }) => size * (widths[0]! + widths[1]!))).toEqual(
    widths.map((width) => expect.closeTo(width)),
  );
});

test.each([
  [1_000, "changes* files,logs* terminal*"],
  [700, "changes* files,logs,terminal*"],
  [100, "changes,files,logs,terminal*"],
])("with %s pixels a row reads %s, and stays as it is stored", (width, drawn) => {
  const { rows } = gridOf("changes* files,logs* preview* terminal*");
  const isShown = ({ active }: WorkspacePane) => active !== "preview";
  const panes = fittedPanes(rows[0]!.panes, {
    // A pane in view needs 330 pixels here: three take 990 and fit into 1000, two take 660 and fit
    // into 700. At 100 not even one fits, yet one pane with all the tabs is still expected.
    fits: (panes) => panes.filter(isShown).length * 330 <= width,
    isShown,
    latest: ["pane-0-3", "pane-0-1"],
  });
  // The one-pane grid only lends its other fields; the text is read from the replaced row, without
  // the hidden preview.
  expect(textOf({ ...gridOf("files*"), rows: [{ ...rows[0]!, panes: panes.filter(isShown) }] })).toBe(drawn);
});

test("two rows trade room", () => {
  // The first row grows from 0.5 to 0.75 and the second pays for it, so the sum stays 1.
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
  // Shares are divided by their sum, here 4. A negative size counts as 0, so 3, -5 and 1 also add
  // up to 4. When all are 0 there is nothing to divide by, and they stay as they are.
  expect(sized(2, 2, 0)).toEqual([0.5, 0.5, 0]);
  expect(sized(3, -5, 1)).toEqual([0.75, 0, 0.25]);
  expect(sized(0, 0, 0)).toEqual([0, 0, 0]);
});

test("a stored grid comes back whole or not at all", () => {
  const grid = maximize(gridOf("changes*files terminal* / logs*", 1), "pane-1-0");
  // Goes through JSON as storage does, so the parser gets plain data and not the grid's own
  // objects.
  const stored = JSON.parse(JSON.stringify(storedForm(grid)));
  const restored = parseStoredWorkspaceGrid(stored, false)!;
  expect([textOf(restored), mainOf(restored)]).toEqual([textOf(grid), "terminal"]);
  // Ids are new after parsing, so the maximized pane is recognized by its position.
  expect(restored.maximizedPaneId).toBe(restored.rows[1]!.panes[0]!.id);

  // Valid by itself, so each broken grid built from it below fails for the one thing it changes.
  const pane = { id: "a", tabs: ["changes"], active: "changes", size: 1 };
  const with_ = (panes: unknown[], rest = {}) => ({
    rows: [{ panes, size: 1 }],
    mainPaneId: "a",
    maximizedPaneId: null,
    ...rest,
  });
  // An unknown maximized pane costs only the maximizing, whereas an unknown main pane, in the list
  // below, costs the whole grid.
  expect(parseStoredWorkspaceGrid(with_([pane], { maximizedPaneId: "gone" }), false)).toMatchObject({
    maximizedPaneId: null,
  });
  // Covers nothing stored, rows of the wrong type, a row without panes, a tool in two panes, an
  // unknown tool, a pane without tabs, a tool in view that has no tab, a lost main pane and a size
  // that is text.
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
