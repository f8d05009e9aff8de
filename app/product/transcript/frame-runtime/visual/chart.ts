import type { Chart } from "chart.js";
import { type ChartConfig, settle, themeChart, themeLibrary } from "./chart-theme.ts";
import { find, html, place, type Target } from "./elements.ts";
import { load } from "./load.ts";

const DEFAULT_HEIGHT = 260;

/** Draws a chart in the colours of the page, which it follows. */
export async function chart(target: Target, config: ChartConfig): Promise<Chart> {
  const element = find(target);
  if (!element) throw new Error("Tarn.chart: target not found");
  const height = Number(config.height ?? element.getAttribute("data-height")) || DEFAULT_HEIGHT;
  const canvas = html("canvas", { role: "img", "aria-label": config.title ?? "Chart" });
  place(html("div", { class: "t-chart", style: `height: ${height}px` }, canvas), element);

  const Drawing = (await load("chart")) as typeof Chart;
  themeLibrary(Drawing);
  const drawn = new Drawing(canvas, settle(themeChart(config)));
  // The author may go on with the chart: it stays the same one, unless they ended it.
  addEventListener("tarn:theme-change", () => drawn.canvas && drawn.update("none"));
  return drawn;
}
