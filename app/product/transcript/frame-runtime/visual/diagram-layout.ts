/*
 * Computes the geometry of a diagram as plain numbers and path strings, without touching the page.
 * The layout gives each node a column and row, turns these into boxes, and derives group frames
 * from the boxes. Arrows are then routed over those boxes, one curve for each pair of neighbouring
 * stops, and labels are cut to the box width. Sizes of text are estimates by letter count.
 */
import type { DiagramNode, DiagramSpec } from "./diagram-spec.ts";

const DEFAULT_WIDTH = 640;
const FLOW_WIDTH = 150;
const COLUMN_MIN = 124;
const ROW_GAP = 46;

/**
 * The column is kept beside the position because arrow routing needs it to choose which sides to
 * join.
 */
export type Box = { x: number; y: number; width: number; height: number; column: number };
type Point = { x: number; y: number };

/** Places the nodes in columns and rows, and each group around its members. */
export function layoutDiagram(nodes: readonly DiagramNode[], groups: DiagramSpec["groups"] = [], frameWidth = 0) {
  const room = frameWidth || DEFAULT_WIDTH;
  // A single row or col on any node, or any group, turns the automatic flow off for all nodes.
  const flows = groups.length === 0 && nodes.every(({ row, col }) => row === undefined && col === undefined);
  // A width of 640 holds four per row, so the fifth node starts row 1 at column 0. At least one is
  // kept even in a frame narrower than 150.
  const perRow = Math.max(1, Math.min(nodes.length, Math.floor(room / FLOW_WIDTH)));
  // An explicit col wins over the group's position; a node with neither, or with an unknown group,
  // goes to column 0.
  const places = nodes.map(({ id, group, row = 0, col }, index) => {
    if (flows) return { id, column: index % perRow, row: Math.floor(index / perRow) };
    return {
      id,
      column:
        col ??
        Math.max(
          0,
          groups.findIndex((other) => other.id === group),
        ),
      row,
    };
  });

  // Columns count from zero, hence the plus one. Groups without members still take up a column.
  const columns = Math.max(1, groups.length, ...places.map(({ column }) => Math.floor(column) + 1));
  // Many columns may make the drawing wider than its frame: six need 744 where 640 is given. Four
  // share 640 as 160 each, with boxes 134 wide.
  const width = Math.max(room, COLUMN_MIN * columns);
  const share = width / columns;
  const nodeWidth = Math.min(196, share - 26);
  // One node with a second line makes all boxes taller, which keeps the rows even.
  const nodeHeight = nodes.some(({ sub }) => sub) ? 52 : 42;
  const groupOf = (id: string) => groups.findIndex((group) => group.id === nodes.find((node) => node.id === id)?.group);
  const hasGroupOnTop = places.some(({ id, row }) => row === 0 && groupOf(id) !== -1);
  // A frame begins 30 above its highest member, so a grouped node in row 0 needs the larger margin
  // to keep that frame inside the picture.
  const top = hasGroupOnTop ? 36 : 10;
  const rows = Math.max(1, ...places.map(({ row }) => row + 1));

  const boxes = new Map<string, Box>(
    places.map(({ id, column, row }) => [
      id,
      {
        x: (column + 0.5) * share - nodeWidth / 2,
        y: top + row * (nodeHeight + ROW_GAP),
        width: nodeWidth,
        height: nodeHeight,
        column,
      },
    ]),
  );

  // Height follows the members, but the horizontal place follows the group's index. A group whose
  // members are all hidden gets no frame.
  const frames = groups.flatMap(({ id, label }, index) => {
    const members = nodes.filter(({ group }) => group === id).map((node) => boxes.get(node.id)!);
    if (members.length === 0) return [];
    const y = Math.min(...members.map((box) => box.y)) - 30;
    const bottom = Math.max(...members.map((box) => box.y + box.height)) + 14;
    return [{ label: label ?? id, x: index * share + 6, y, width: share - 12, height: bottom - y }];
  });

  return { width, height: top + rows * (nodeHeight + ROW_GAP) - ROW_GAP + 16, boxes, frames };
}

type Segment = { start: Point; end: Point; controls: [Point, Point] };

const centre = (box: Box): Point => ({ x: box.x + box.width / 2, y: box.y + box.height / 2 });

/** The curve from one box to another. Two that run in opposite directions keep apart. */
function segment(from: Box, to: Box): Segment {
  const a = centre(from);
  const b = centre(to);
  const overlaps = from.y < to.y + to.height && to.y < from.y + from.height;
  // Boxes 134 wide in neighbouring columns are 160 apart, more than 142, so they join at their
  // sides even across rows.
  const isSideways = Math.abs(b.x - a.x) > (from.width + to.width) / 2 + 8 || (overlaps && from.column !== to.column);
  if (isSideways) {
    // The direction also shifts the line: rightward runs 5 below the centre and leftward 5 above,
    // leaving 10 between a pair.
    const way = b.x >= a.x ? 1 : -1;
    const start = { x: a.x + way * (from.width / 2 + 2), y: a.y + way * 5 };
    const end = { x: b.x - way * (to.width / 2 + 3), y: b.y + way * 5 };
    const reach = way * Math.max(18, 0.45 * Math.abs(end.x - start.x));
    return {
      start,
      end,
      controls: [
        { x: start.x + reach, y: start.y },
        { x: end.x - reach, y: end.y },
      ],
    };
  }
  // Same idea for stacked boxes: downward runs 5 left of the centre, upward 5 right.
  const way = b.y >= a.y ? 1 : -1;
  const start = { x: a.x - way * 5, y: a.y + way * (from.height / 2 + 2) };
  const end = { x: b.x - way * 5, y: b.y - way * (to.height / 2 + 3) };
  const reach = way * Math.max(18, 0.45 * Math.abs(end.y - start.y));
  return {
    start,
    end,
    controls: [
      { x: start.x, y: start.y + reach },
      { x: end.x, y: end.y - reach },
    ],
  };
}

const unit = (from: Point, to: Point): Point => {
  // Two equal points would divide by zero; a length of 1 gives a zero vector instead.
  const length = Math.hypot(to.x - from.x, to.y - from.y) || 1;
  return { x: (to.x - from.x) / length, y: (to.y - from.y) / length };
};

/** The line through the boxes, its arrowhead, and where its label or number sits. */
export function routeArrow(stops: readonly Box[]) {
  // Needs at least two stops, which the caller checks.
  const segments = stops.slice(1).map((box, index) => segment(stops[index]!, box));
  const last = segments.at(-1)!;
  const tip = last.end;
  const ahead = unit(last.controls[1], tip);
  // The line is drawn back by 6 so that it ends inside the head. This changes the segment in place
  // and must come before the path is built; the tip keeps the old end.
  last.end = { x: tip.x - 6 * ahead.x, y: tip.y - 6 * ahead.y };

  const line = segments
    .map(({ start, end, controls: [first, second] }) =>
      [`M${start.x},${start.y}`, `C${first.x},${first.y}`, `${second.x},${second.y}`, `${end.x},${end.y}`].join(" "),
    )
    .join(" ");
  // Gives a point behind the tip and to one side, turned with the arrow. For a tip at 100,50
  // heading right, 8 back and 4.5 aside is 92,54.5.
  const at = (back: number, aside: number) =>
    `${tip.x - back * ahead.x - aside * ahead.y},${tip.y - back * ahead.y + aside * ahead.x}`;
  const head = `M${at(0, 0)} L${at(8, 4.5)} Q${at(6, 0)} ${at(8, -4.5)} Z`;

  const { start, end, controls } = segments[0]!;
  // The halfway point of a cubic curve, taken on the first segment even when the arrow has more.
  const middle = {
    x: (start.x + 3 * controls[0].x + 3 * controls[1].x + end.x) / 8,
    y: (start.y + 3 * controls[0].y + 3 * controls[1].y + end.y) / 8,
  };
  // On a short line the mark would cover the arrow, so it moves 15 aside: below a rightward one,
  // above a leftward one.
  if (Math.hypot(end.x - start.x, end.y - start.y) < 70) {
    const along = unit(start, end);
    middle.x -= 15 * along.y;
    middle.y += 15 * along.x;
  }
  return { line, head, middle, segments: segments.length };
}

/** As much of a node's label as its box has room for. */
export function fitNodeLabel(label: string, boxWidth: number, hasDot: boolean): { text: string; size: number } {
  const room = boxWidth - 18 - (hasDot ? 20 : 0);
  // In a box 134 wide without a dot, 116 remain. A label of 22 letters needs about 161, so it
  // drops to size 12, where 17 fit: 16 letters and the ellipsis.
  const size = label.length * 7.3 > room ? 12 : 13;
  const most = Math.floor(room / (0.56 * size));
  return { text: label.length > most ? `${label.slice(0, Math.max(0, most - 1))}…` : label, size };
}
