/*
 * Works out where the parts of a chart stand, without drawing them. chartLayout scales the values,
 * maps them to heights between a fixed top and bottom and gives each point a column of equal
 * width; runsOf then joins the placed points of one series into SVG paths.
 */
import type { WidgetChart } from "./chat-widget.ts";

const LEFT = 56;
const TOP = 16;
const BOTTOM = 208;

export type ChartRun = { line: string; area: string };

export type ChartLayout = {
  left: number;
  right: number;
  top: number;
  bottom: number;
  /** Where the value 0 lies. */
  zero: number;
  ticks: { value: number; y: number }[];
  columnWidth: number;
  points: { label: string; x: number; ys: (number | null)[] }[];
  /** For each series its unbroken stretches. */
  runs: ChartRun[][];
  hasData: boolean;
};

/** Where everything in a chart of this width stands. */
export function chartLayout({ series, points }: Pick<WidgetChart, "series" | "points">, width: number): ChartLayout {
  // However narrow the chart, 120 units stay for the columns: 176 − 56.
  const right = Math.max(176, width - 20);
  const values = points.flatMap((point) => point.values).filter((value) => value !== null);
  // Scaled first, so that no sum or difference of very large values is too large.
  const largest = Math.max(...values.map(Math.abs), 0) || 1;
  const low = Math.min(0, ...values.map((value) => value / largest));
  // If all values are 0 or missing, low and high would be equal and yOf would divide by 0, so the
  // range becomes 0 to 1. With −2 and −1, low is −1 and high stays 0.
  const high = Math.max(0, ...values.map((value) => value / largest)) || (low === 0 ? 1 : 0);
  const yOf = (scaled: number) => BOTTOM - ((scaled - low) / (high - low)) * (BOTTOM - TOP);

  const columnWidth = (right - LEFT) / points.length;
  const placed = points.map(({ label, values }, index) => ({
    label,
    x: LEFT + columnWidth * (index + 0.5),
    ys: values.map((value) => (value === null ? null : yOf(value / largest))),
  }));
  const zero = yOf(0);
  return {
    left: LEFT,
    right,
    top: TOP,
    bottom: BOTTOM,
    zero,
    columnWidth,
    points: placed,
    ticks: [0, 1, 2, 3, 4].map((quarter) => {
      const scaled = low + ((high - low) * quarter) / 4;
      return { value: scaled * largest, y: yOf(scaled) };
    }),
    runs: series.map((_, index) => runsOf(placed, index, zero)),
    hasData: values.length > 0,
  };
}

function runsOf(points: ChartLayout["points"], series: number, zero: number): ChartRun[] {
  const runs: { x: number; y: number }[][] = [[]];
  for (const { x, ys } of points) {
    const y = ys[series];
    // Missing values in a row, or at either end, leave empty stretches, which are filtered out
    // below.
    if (y === null || y === undefined) runs.push([]);
    else runs.at(-1)!.push({ x, y });
  }
  return runs
    .filter((run) => run.length > 0)
    .map((run) => {
      const line = `M${run.map(({ x, y }) => `${x} ${y}`).join("L")}`;
      return { line, area: `${line}L${run.at(-1)!.x} ${zero}L${run[0]!.x} ${zero}Z` };
    });
}
