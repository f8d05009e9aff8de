import type {
  Chart,
  ChartArea,
  ChartConfiguration,
  ChartDataset,
  ChartOptions,
  ScriptableContext,
  TooltipOptions,
} from "chart.js";
import { html, reducedMotion } from "./elements.ts";

/** A chart as an agent describes it: the library's configuration, and tones in place of colours. */
export type ChartConfig = ChartConfiguration & {
  title?: string;
  height?: number;
  data: { datasets?: TonedDataset[] };
};
type TonedDataset = ChartDataset & { tone?: string; tones?: string[]; fill?: unknown };

const PALETTE = ["info", "good", "warn", "violet", "bad", "neutral"];
const ROUND = ["pie", "doughnut", "polarArea"];
const WITHOUT_AXES = [...ROUND, "radar"];

const toneAt = (index: number): string => PALETTE[index % PALETTE.length]!;

const colours = new Map<string, string>();
addEventListener("tarn:theme-change", () => colours.clear());

/** A colour of the page in the one notation that the library can mix, its own opacity times the given one. */
function themeColour(name: string, opacity = 1): string {
  const key = `${name} ${opacity}`;
  const known = colours.get(key);
  if (known) return known;
  const probe = html("i", { style: `color: var(${name}, var(--t-info))` });
  document.body.append(probe);
  const context = html("canvas").getContext("2d", { willReadFrequently: true })!;
  context.fillStyle = getComputedStyle(probe).color;
  probe.remove();
  context.fillRect(0, 0, 1, 1);
  const [red, green, blue, alpha = 255] = context.getImageData(0, 0, 1, 1).data;
  const colour = `rgba(${red}, ${green}, ${blue}, ${Number(((alpha / 255) * opacity).toFixed(3))})`;
  colours.set(key, colour);
  return colour;
}

/** The library asks for such a colour whenever it draws, so that it follows the page's theme. */
const following = (name: string, opacity?: number) => () => themeColour(name, opacity);

/** What the library uses wherever a chart, or one that an author draws alone, says nothing else. */
export function themeLibrary({ defaults }: typeof Chart): void {
  const family = getComputedStyle(document.documentElement).getPropertyValue("--font-sans");
  Object.assign(defaults, { color: following("--muted-foreground"), borderColor: following("--border", 0.75) });
  Object.assign(defaults.font, { family, size: 11.5 });
}

/** Sets what the configuration leaves open, so that the chart looks like the page around it. */
export function themeChart(config: ChartConfig): ChartConfiguration {
  const { title: _title, height: _height, ...rest } = config;
  const datasets = (config.data?.datasets ?? []).map((dataset, index) => themeDataset(dataset, index, config.type));
  return {
    ...rest,
    data: { ...config.data, datasets },
    options: fillIn(config.options ?? {}, chartDefaults(config)),
  } as ChartConfiguration;
}

function themeDataset(dataset: TonedDataset, index: number, chartType: string): ChartDataset {
  const { tone, tones, ...own } = dataset;
  const type = own.type ?? chartType;
  if (tones || ROUND.includes(type)) {
    const colour = ({ dataIndex }: { dataIndex: number }) =>
      themeColour(`--t-${tones?.[dataIndex % tones.length] ?? toneAt(dataIndex)}`);
    const look = { backgroundColor: colour, borderColor: following("--card"), borderWidth: 2, hoverOffset: 6 };
    return fillIn(own, look) as ChartDataset;
  }
  if (own.borderColor !== undefined) return own as ChartDataset;

  const name = `--t-${tone ?? toneAt(index)}`;
  const colour = following(name);
  if (type === "bar") {
    return fillIn(own, {
      borderColor: colour,
      backgroundColor: following(name, 0.9),
      hoverBackgroundColor: colour,
      borderRadius: 5,
      borderSkipped: "start",
      maxBarThickness: 34,
    }) as ChartDataset;
  }
  const isLine = type === "line" || type === "radar";
  const line = {
    tension: 0.35,
    borderWidth: 2,
    pointRadius: (own.data ?? []).length > 16 ? 0 : 3,
    pointHoverRadius: 5,
    pointBackgroundColor: following("--card"),
    pointBorderWidth: 2,
  };
  // The library fills a radar's areas unasked, which would hide each other.
  const area = type === "radar" ? following(name, 0.2) : colour;
  return fillIn(own, {
    borderColor: colour,
    backgroundColor: own.fill ? (context: ScriptableContext<"line">) => fade(context.chart, name) : area,
    ...(isLine && line),
  }) as ChartDataset;
}

function fade({ ctx, chartArea }: Chart & { chartArea?: ChartArea }, name: string): CanvasGradient | string {
  // There is no area yet when the chart first asks.
  if (!chartArea) return "transparent";
  const gradient = ctx.createLinearGradient(0, chartArea.top, 0, chartArea.bottom);
  gradient.addColorStop(0, themeColour(name, 0.28));
  gradient.addColorStop(1, themeColour(name, 0));
  return gradient;
}

function chartDefaults({ type, data, options }: ChartConfig): ChartOptions {
  const hasAxes = !WITHOUT_AXES.includes(type);
  const tooltip = {
    backgroundColor: following("--card"),
    titleColor: following("--foreground"),
    bodyColor: following("--foreground"),
    footerColor: following("--foreground"),
    borderColor: following("--border"),
    borderWidth: 1,
    padding: 10,
    cornerRadius: 10,
    titleFont: { weight: 600 },
  } as Partial<TooltipOptions>;
  const hasSeveral = (data?.datasets?.length ?? 0) > 1;
  return {
    responsive: true,
    maintainAspectRatio: false,
    animation: { duration: 700, easing: "easeOutQuart" },
    ...(type === "doughnut" && { cutout: "68%" }),
    ...(hasAxes && { interaction: { mode: "index", intersect: false } }),
    scales: hasAxes
      ? axes(type, options)
      : type === "radar" || type === "polarArea"
        ? { r: { ticks: { backdropColor: "transparent" } } }
        : {},
    plugins: {
      legend: {
        display: hasSeveral || ROUND.includes(type),
        align: "start",
        labels: { usePointStyle: true, pointStyle: "circle", boxWidth: 7, boxHeight: 7, padding: 14 },
      },
      tooltip,
    },
  } as ChartOptions;
}

/** Each axis of the chart: a second one for values is an axis like the first. */
function axes(type: string, { indexAxis = "x", scales = {} }: ChartOptions = {}) {
  const category = { grid: { display: false }, border: { display: false } };
  const value = { ticks: { padding: 8 }, border: { display: false }, ...(type === "bar" && { beginAtZero: true }) };
  const names = new Set(["x", "y", ...Object.keys(scales)]);
  return Object.fromEntries([...names].map((name) => [name, name.startsWith(indexAxis) ? category : value]));
}

/** Charts fill their box, and stand still for who wants that, whatever their configuration says. */
export function settle(config: ChartConfiguration): ChartConfiguration {
  Object.assign(config.options!, { maintainAspectRatio: false, ...(reducedMotion && { animation: false }) });
  return config;
}

/** The given values, and the defaults for what they lack, at any depth. */
function fillIn(given: object, defaults: object): object {
  const filled: Record<string, unknown> = { ...defaults };
  for (const [name, value] of Object.entries(given)) {
    const usual = filled[name];
    filled[name] = isPlain(value) && isPlain(usual) ? fillIn(value, usual) : (value ?? usual);
  }
  return filled;
}

const isPlain = (value: unknown): value is object =>
  typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype;
