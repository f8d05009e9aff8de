import type { Chart } from "chart.js";
import { type ChartConfig, settle, themeChart } from "./chart-theme.ts";
import { find, html, place, type Target } from "./elements.ts";
import { load } from "./load.ts";

const DEFAULT_HEIGHT = 260;

/** Draws a chart in the colours of the page, and again when those change. */
export async function chart(target: Target, config: ChartConfig): Promise<Chart> {
  const element = find(target);
  if (!element) throw new Error("Tarn.chart: target not found");
  const height = Number(config.height ?? element.getAttribute("data-height")) || DEFAULT_HEIGHT;
  const canvas = html("canvas", { role: "img", "aria-label": config.title ?? "Chart" });
  place(html("div", { class: "t-chart", style: `height: ${height}px` }, canvas), element);

  const Drawing = (await load("chart")) as typeof Chart;
  const draw = (animate: boolean) => new Drawing(canvas, settle(themeChart(config, { animate })));
  let drawn = draw(true);
  // The library keeps the colours that it began with.
  addEventListener("tarn:theme-change", () => {
    drawn.destroy();
    drawn = draw(false);
  });
  return drawn;
}
