/*
 * Reads the JSON of a chat widget into an optional title and a list of panels, each marked with
 * the kind of content it shows. parseChatWidget drops nulls while parsing, checks the object
 * against the zod schemas and lets widgetKind settle the kind of the object or of each tab. For
 * text that is still growing, parsePartialChatWidget cuts back to where a value may have ended,
 * closes the open brackets and calls parseChatWidget again. Whatever doesn't fit gives null, not
 * an error.
 */
import { z } from "zod";

const text = (most?: number) => (most === undefined ? z.string() : z.string().max(most));
const cellSchema = z.union([z.string(), z.number(), z.boolean(), z.null()]);

const tableSchema = z.object({
  columns: z
    .array(z.union([text(), z.object({ label: text(), align: z.enum(["left", "right"]).optional() })]))
    .min(1)
    .max(12),
  rows: z.array(z.array(cellSchema).max(12)).max(200),
});
const barsSchema = z.object({
  items: z
    .array(z.object({ label: text(), value: z.number() }))
    .min(1)
    .max(40),
  unit: text(24).optional(),
});
const statsSchema = z
  .array(
    z.object({
      label: text(),
      value: z.union([z.string(), z.number()]),
      detail: text().optional(),
      tone: z.enum(["good", "bad", "neutral"]).optional(),
    }),
  )
  .min(1)
  .max(8);
/**
 * One value per series lets a series' index find its value in each point, so null must hold the
 * place of a missing one.
 */
const chartSchema = z
  .object({
    type: z.enum(["line", "area", "column"]),
    series: z
      .array(z.object({ label: text(80).min(1) }))
      .min(1)
      .max(4),
    points: z
      .array(z.object({ label: text(120).min(1), values: z.array(z.number().nullable()).min(1).max(4) }))
      .min(1)
      .max(120),
    unit: text(24).optional(),
    xLabel: text(80).optional(),
  })
  .refine(({ series, points }) => points.every(({ values }) => values.length === series.length), {
    message: "Every point must have one value per series; use null for missing values",
  });
const timelineSchema = z.object({
  items: z
    .array(z.object({ title: text(160).min(1), date: text(80).optional(), detail: text(2_000).optional() }))
    .min(1)
    .max(40),
});
const checklistSchema = z.object({
  items: z
    .array(z.union([text(), z.object({ label: text(), checked: z.boolean().optional(), detail: text().optional() })]))
    .min(1)
    .max(50),
});
const formSchema = z.object({
  fields: z
    .array(
      z.object({
        id: text().optional(),
        label: text(),
        type: z.enum(["text", "number", "select", "toggle"]).optional(),
        options: z.array(text()).max(30).optional(),
        value: z.union([z.string(), z.number(), z.boolean()]).optional(),
        placeholder: text().optional(),
      }),
    )
    .min(1)
    .max(12),
  submitLabel: text(40).optional(),
});
/**
 * "/img/x.png" passes, but "//host/x.png" doesn't: a browser would read that as an address on
 * another host.
 */
const pictureSchema = z.object({
  image: z
    .string()
    .trim()
    .refine((address) => /^https?:\/\/./i.test(address) || /^\/(?!\/)/.test(address), {
      message: "image must be an http(s) or root-relative URL",
    }),
  label: text().optional(),
});

/**
 * Each kind is optional, so the schema alone accepts an object with none or several; widgetKind
 * sorts those out.
 */
const kinds = {
  table: tableSchema.optional(),
  bars: barsSchema.optional(),
  stats: statsSchema.optional(),
  chart: chartSchema.optional(),
  timeline: timelineSchema.optional(),
  checklist: checklistSchema.optional(),
  form: formSchema.optional(),
  compare: z.object({ before: pictureSchema, after: pictureSchema }).optional(),
};
const panelSchema = z.object({ title: text(80).optional(), caption: text(1_000).optional(), ...kinds });
/**
 * A tab follows panelSchema, which knows no tabs, so tabs can't be nested.
 */
const widgetSchema = panelSchema.extend({ tabs: z.array(panelSchema).min(1).max(6).optional() });

export type WidgetKind = keyof typeof kinds;
export type WidgetPanel = z.infer<typeof panelSchema> & { kind: WidgetKind };
export type ChatWidget = { title?: string; panels: WidgetPanel[] };

export type WidgetTable = z.infer<typeof tableSchema>;
export type WidgetChart = z.infer<typeof chartSchema>;
export type WidgetTimeline = z.infer<typeof timelineSchema>;
export type WidgetForm = z.infer<typeof formSchema>;
export type WidgetCell = z.infer<typeof cellSchema>;
export type FieldValue = NonNullable<WidgetForm["fields"][number]["value"]>;

const MAIN_KINDS = ["table", "bars", "chart", "timeline", "checklist", "form", "compare"] as const;

/** What an object shows. Figures alone are a kind; beside another one they stand above it. */
export function widgetKind(value: Partial<Record<WidgetKind, unknown>>): WidgetKind | null {
  // Stats and a table give "table"; a table and a chart give null.
  const [kind, second] = MAIN_KINDS.filter((name) => value[name] !== undefined);
  if (second) return null;
  return kind ?? (value.stats === undefined ? null : "stats");
}

/** Models write null for a field that they leave out. In a list it stands for a value that is missing. */
function withoutNull(this: unknown, _key: string, value: unknown): unknown {
  // JSON.parse calls this with the holding object or array as "this", which an arrow function
  // wouldn't receive, and deletes a field for which it returns undefined. So "caption": null
  // disappears, while [1, null] keeps its length.
  return value === null && !Array.isArray(this) ? undefined : value;
}

/** Reads a widget, or nothing when it is none. */
export function parseChatWidget(code: string): ChatWidget | null {
  let json: unknown;
  try {
    json = JSON.parse(code, withoutNull);
  } catch {
    return null;
  }
  const { data } = widgetSchema.safeParse(json);
  if (!data) return null;
  const { title, tabs, ...panel } = data;
  const kind = widgetKind(panel);
  const named = title === undefined ? {} : { title };
  if (!tabs) return kind && { ...named, panels: [{ ...panel, kind }] };

  // Beside tabs, the widget itself may have a title but neither content nor a caption.
  const hasPanelOfItsOwn = [...MAIN_KINDS, "stats" as const].some((name) => panel[name] !== undefined);
  if (hasPanelOfItsOwn || panel.caption !== undefined) return null;
  const panels = tabs.flatMap((tab, index) => {
    const kind = widgetKind(tab);
    return kind ? [{ ...tab, kind, title: tab.title?.trim() || `Tab ${index + 1}` }] : [];
  });
  // A tab without content was dropped above, so a shorter list means that the whole widget is
  // refused.
  return panels.length === tabs.length ? { ...named, panels } : null;
}

/** The last places of a text that are worth trying: what cannot be drawn there is no widget at all. */
const MOST_CUTS = 300;

/** Reads as much of a growing widget as can be drawn. */
export function parsePartialChatWidget(code: string): ChatWidget | null {
  const whole = parseChatWidget(code);
  if (whole) return whole;

  // Places where a value may have ended, each with the brackets still open there, innermost first.
  // After {"bars":{"items":[ the closers are ]}}.
  const cuts: { end: number; closers: string }[] = [];
  let closers = "";
  let inText = false;
  for (let at = 0; at < code.length; at++) {
    const character = code[at]!;
    if (inText) {
      // Skips the escaped character, so that an escaped quote doesn't end the text.
      if (character === "\\") at++;
      else if (character === '"') {
        inText = false;
        cuts.push({ end: at + 1, closers });
      }
    } else if (character === '"') {
      inText = true;
    } else if (character === "{" || character === "[") {
      closers = (character === "{" ? "}" : "]") + closers;
    } else if (character === "}" || character === "]") {
      // A bracket that doesn't match ends the search, but the cuts found before it are still
      // tried.
      if (closers[0] !== character) break;
      closers = closers.slice(1);
      cuts.push({ end: at + 1, closers });
    } else if (/[,\s]/.test(character) && /[\deE.+\-a-z]/.test(code[at - 1] ?? "")) {
      // A number or word counts as ended once a comma or white space follows, since a 1 at the end
      // of the text may yet become 10. The cut leaves the comma out, as JSON allows none before a
      // closing bracket.
      cuts.push({ end: at, closers });
    }
  }
  // The latest cut comes first, so the longest readable part wins. A cut right after a field's
  // name doesn't parse, and the one before it is tried.
  for (const { end, closers } of cuts.slice(-MOST_CUTS).reverse()) {
    const widget = parseChatWidget(code.slice(0, end) + closers);
    if (widget) return widget;
  }
  return null;
}
