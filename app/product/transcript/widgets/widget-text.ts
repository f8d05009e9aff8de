/*
 * Renders a chat widget as markdown, and a reader's choices in one of its panels as lines for a
 * message. The markdown comes from whichever parts a panel carries, in a fixed order, and not from
 * a switch on its kind. The reply side works by position: the starting state holds one entry per
 * checklist item or form field, and the reply text reads entry n for item n, so both must keep the
 * same order.
 */
import type { ChatWidget, FieldValue, WidgetCell, WidgetPanel } from "./chat-widget.ts";

/**
 * Fifteen significant digits hide floating-point noise: 0.1 + 0.2 is written as 0.3. The fixed
 * locale groups thousands with commas wherever it runs, so 1234.5 becomes 1,234.5.
 */
const figures = new Intl.NumberFormat("en-US", { maximumSignificantDigits: 15 });

/** A value of a chart, as it is told. */
export function formatChartValue(value: number | null, unit = ""): string {
  if (value === null) return "No data";
  return unit ? `${figures.format(value)} ${unit}` : figures.format(value);
}

export const cellText = (cell: WidgetCell | undefined): string =>
  typeof cell === "number" ? figures.format(cell) : String(cell ?? "");

/**
 * A bare pipe would open another column and a line break would end the row, so a cell of "a|b", a
 * line break and "c" is written as "a\|b c".
 */
const row = (cells: readonly string[]) =>
  `| ${cells.map((cell) => cell.replaceAll("|", "\\|").replace(/\s*\n\s*/g, " ")).join(" | ")} |`;

/**
 * Items may be written as a bare string or as an object; a string becomes an item with only a
 * label, so its other properties read as undefined.
 */
const itemOf = <Item extends object>(item: string | Item): { label: string } & Partial<Item> =>
  (typeof item === "string" ? { label: item } : item) as { label: string } & Partial<Item>;

/** A widget in markdown, to be taken elsewhere. */
export function chatWidgetToMarkdown({ title, panels }: ChatWidget): string {
  const texts = panels.map((panel) => {
    // A lone panel's title is left out. The empty strings here and before the caption become blank
    // lines once joined.
    const heading = panels.length > 1 && panel.title ? [`*${panel.title}*`, ""] : [];
    return [...heading, ...panelLines(panel), ...(panel.caption ? ["", panel.caption] : [])].join("\n");
  });
  return [...(title ? [`**${title}**`] : []), ...texts].join("\n\n");
}

function panelLines(panel: WidgetPanel): string[] {
  const { kind, stats, table, bars, chart, timeline, checklist, form, compare } = panel;
  const lines = (stats ?? []).map(
    ({ label, value, detail }) => `- **${label}:** ${value}${detail ? ` (${detail})` : ""}`,
  );
  // Figures can accompany another kind of panel; the blank line then keeps their list apart from
  // what follows.
  if (stats && kind !== "stats") lines.push("");
  if (table) {
    const columns = table.columns.map((column) => (typeof column === "string" ? { label: column } : column));
    // Each row is built from the columns, so a short row is filled up with empty cells and cells
    // beyond the last column are dropped.
    lines.push(
      row(columns.map(({ label }) => label)),
      row(columns.map((column) => ("align" in column && column.align === "right" ? "---:" : "---"))),
      ...table.rows.map((cells) => row(columns.map((_, index) => cellText(cells[index])))),
    );
  }
  for (const { label, value } of bars?.items ?? []) lines.push(`- ${label}: ${formatChartValue(value, bars!.unit)}`);
  if (chart) {
    // The unit goes into the headings, as in "p95 (ms)", which is why the values below are
    // formatted without one.
    const unit = chart.unit ? ` (${chart.unit})` : "";
    lines.push(
      row([chart.xLabel || "Label", ...chart.series.map(({ label }) => label + unit)]),
      row(["---", ...chart.series.map(() => "---:")]),
      ...chart.points.map(({ label, values }) => row([label, ...values.map((value) => formatChartValue(value))])),
    );
  }
  for (const { title, date, detail } of timeline?.items ?? []) {
    lines.push(`- ${date ? `${date} — ` : ""}**${title}**${detail ? `: ${detail}` : ""}`);
  }
  for (const item of checklist?.items ?? []) {
    const { label, checked, detail } = itemOf(item);
    lines.push(`- [${checked ? "x" : " "}] ${label}${detail ? ` — ${detail}` : ""}`);
  }
  for (const { label, options, value = "" } of form?.fields ?? []) {
    lines.push(`- ${label}${options?.length ? ` (${options.join(" / ")})` : ""}: ${value}`);
  }
  if (compare) {
    const { before, after } = compare;
    lines.push(`![${before.label ?? "Before"}](${before.image})`, `![${after.label ?? "After"}](${after.image})`);
  }
  return lines;
}

/** What the reader did in a panel. */
export type WidgetReplyState = { kind: "checklist"; checked: boolean[] } | { kind: "form"; values: FieldValue[] };

/**
 * A checklist wins where a panel has both, and null means there is nothing to answer. A toggle
 * without a value starts as false, so an untouched one is told as "no" and not as "(blank)".
 */
export function initialReply({ checklist, form }: WidgetPanel): WidgetReplyState | null {
  if (checklist) return { kind: "checklist", checked: checklist.items.map((item) => itemOf(item).checked ?? false) };
  if (!form) return null;
  return { kind: "form", values: form.fields.map(({ value, type }) => value ?? (type === "toggle" ? false : "")) };
}

/** The reader's choices as words for their next message. */
export function widgetReplyText({ title, panels }: ChatWidget, panel: WidgetPanel, reply: WidgetReplyState): string {
  // With title "Plan" and panel "Steps" this gives "Plan › Steps", but only "Plan" if that panel
  // is the only one.
  const about = [title, panels.length > 1 && panel.title].filter(Boolean).join(" › ");
  const lines =
    reply.kind === "checklist"
      ? panel.checklist!.items.map((item, index) => `- [${reply.checked[index] ? "x" : " "}] ${itemOf(item).label}`)
      : panel.form!.fields.map(({ label }, index) => `- ${label}: ${valueText(reply.values[index])}`);
  return [`Re: ${about || "the widget above"}`, ...lines].join("\n");
}

function valueText(value: FieldValue | undefined): string {
  // Booleans go first, since the line below would turn them into "true" and "false". There, a
  // value of nothing but spaces counts as blank.
  if (typeof value === "boolean") return value ? "yes" : "no";
  return String(value ?? "").trim() || "(blank)";
}
