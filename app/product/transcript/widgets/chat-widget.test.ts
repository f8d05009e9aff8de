/*
 * Checks chat widgets from the JSON text to what is shown of them: which objects are accepted, how
 * a half-written one is read, how a widget and the replies to it read as text, and where a chart's
 * points stand. Most tests go through the real parser first, so the text functions get panels as
 * the parser makes them.
 */
import { expect, test } from "vitest";
import { chartLayout } from "./chart-layout.ts";
import { parseChatWidget, parsePartialChatWidget } from "./chat-widget.ts";
import { chatWidgetToMarkdown, formatChartValue, initialReply, widgetReplyText } from "./widget-text.ts";

const read = (widget: object) => parseChatWidget(JSON.stringify(widget));
/**
 * The bar in the first cell must be escaped in a Markdown table, and the second row is shorter
 * than the list of columns.
 */
const table = { columns: ["Build", { label: "Seconds", align: "right" }], rows: [["Before|after", 1_234.5], [null]] };
const chart = { type: "line", series: [{ label: "Web" }], points: [{ label: "March", values: [1] }] };
/**
 * The second picture is valid, so the first one decides the outcome.
 */
const picture = (image: string) => ({ compare: { before: { image }, after: { image: "/img/x.png" } } });

test.each([
  ["figures beside a table", { stats: [{ label: "a", value: 1 }], table }, true],
  ["null for what is left out", { caption: null, stats: [{ label: "a", value: 1, detail: null }], bars: null }, true],
  ["null for what is needed", { stats: [{ label: "a", value: null }] }, false],
  ["two kinds", { table, chart }, false],
  ["nothing to show", { title: "A" }, false],
  ["a value too many", { chart: { ...chart, points: [{ label: "March", values: [1, 2] }] } }, false],
  ["a picture of this page", picture("/img/y.png"), true],
  ["a picture of no known scheme", picture("//host/x.png"), false],
  ["six tabs", { tabs: Array(6).fill({ table }) }, true],
  ["seven tabs", { tabs: Array(7).fill({ table }) }, false],
  ["tabs with a caption", { tabs: [{ table }], caption: "a" }, false],
  ["a tab without anything", { tabs: [{ table }, { title: "Empty" }] }, false],
])("%s is a widget or not", (_, widget, isWidget) => {
  expect(read(widget) !== null).toBe(isWidget);
});

test("a growing widget is drawn as far as it is complete, and never shrinks for long", () => {
  const whole = JSON.stringify({
    title: "A",
    bars: {
      items: [
        { label: "x", value: 10 },
        { label: "y}", value: 2.5 },
      ],
    },
  });
  // The index serves as the length, so each beginning of the text short of the whole is read. One
  // that gives no widget counts as 0 bars.
  const counts = Array.from(
    whole,
    (_, length) => parsePartialChatWidget(whole.slice(0, length))?.panels[0]?.bars?.items.length ?? 0,
  );
  // Being sorted already means that the number of bars doesn't fall as the text grows.
  expect(counts).toEqual(counts.toSorted());
  expect(new Set(counts)).toEqual(new Set([0, 1, 2]));
  expect(parsePartialChatWidget('{"title":"A"}]')).toBeNull();
});

test("a widget reads well as text", () => {
  const widget = read({
    title: "Build time",
    tabs: [
      { title: "Numbers", stats: [{ label: "Saved", value: "2 s", detail: "a day" }], table, caption: "Measured." },
      { checklist: { items: ["Clean", { label: "Build", checked: true, detail: "twice" }] } },
      { chart: { ...chart, unit: "s", points: [{ label: "March", values: [null] }] } },
    ],
  })!;
  expect(chatWidgetToMarkdown(widget)).toBe(`**Build time**

*Numbers*

- **Saved:** 2 s (a day)

| Build | Seconds |
| --- | ---: |
| Before\\|after | 1,234.5 |
|  |  |

Measured.

*Tab 2*

- [ ] Clean
- [x] Build — twice

*Tab 3*

| Label | Web (s) |
| --- | ---: |
| March | No data |`);
  // The reply brings its own ticks, the reverse of those in the widget, and it is the reply's that
  // are told.
  expect(widgetReplyText(widget, widget.panels[1]!, { kind: "checklist", checked: [true, false] })).toBe(
    "Re: Build time › Tab 2\n- [x] Clean\n- [ ] Build",
  );
});

test("a form's answers say what was left blank", () => {
  const widget = read({
    form: { fields: [{ label: "Name" }, { label: "Loud", type: "toggle" }, { label: "Size", value: 3 }] },
  })!;
  const [panel] = widget.panels;
  // initialReply stands for a form sent untouched, so the preset 3 is told as an answer.
  expect(widgetReplyText(widget, panel!, initialReply(panel!)!)).toBe(
    "Re: the widget above\n- Name: (blank)\n- Loud: no\n- Size: 3",
  );
});

test("charts begin at zero, and break where a value is missing", () => {
  // A width of 476 puts the right edge at 456. Four points then get columns of 100 from 56 on,
  // with their middles at 106, 206, 306 and 406.
  const layout = (values: (number | null)[]) =>
    chartLayout({ series: [{ label: "a" }], points: values.map((value) => ({ label: "p", values: [value] })) }, 476);
  const { points, ticks, runs, zero } = layout([4, null, 2, 1]);
  expect([points.map(({ x }) => x), points.map(({ ys }) => ys[0])]).toEqual([
    [106, 206, 306, 406],
    [16, null, 112, 160],
  ]);
  expect(ticks.map(({ value, y }) => [value, y])).toEqual([
    [0, 208],
    [1, 160],
    [2, 112],
    [3, 64],
    [4, 16],
  ]);
  expect([runs[0]!.map(({ line }) => line), zero]).toEqual([["M106 16", "M306 112L406 160"], 208]);
  expect(layout([-2, -1]).zero).toBe(16);
  expect([layout([null]).hasData, layout([0]).ticks.at(-1)!.value]).toEqual([false, 1]);
  // The difference of these two values is Infinity unless they are scaled first.
  expect(layout([Number.MAX_VALUE, -Number.MAX_VALUE]).points[0]!.ys[0]).toBe(16);
  // In floating point, 0.1 + 0.2 is 0.30000000000000004, so the format has to round.
  expect([formatChartValue(1_234.5, "kr"), formatChartValue(0.1 + 0.2)]).toEqual(["1,234.5 kr", "0.3"]);
});
