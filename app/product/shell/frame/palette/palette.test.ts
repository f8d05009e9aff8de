/*
 * Checks the palette from the typed text to the chosen row, without mounting a component. Queries
 * are parsed, matched against rows made by the real row builders, and ranked across both columns.
 * The last test settles promises by hand to fix the order in which overlapping loads end.
 */
import { expect, test } from "vitest";
import type { PaletteCommand } from "../../base/app-chrome.ts";
import { createPaletteLists } from "./palette-lists.ts";
import { parsePaletteQuery, withScope } from "./palette-query.ts";
import { paletteResults, rowForKey } from "./palette-results.ts";
import { actionRow, pageRow, threadRow } from "./palette-rows.ts";

// A scope counts only at the very start of the text, in any case: with a space before it, "thread:
// foo" is plain words, as is an unknown prefix such as "fix:".
test.each([
  ["thread: foo", { scope: "thread", term: "foo" }],
  ["ACTION:   copy", { scope: "action", term: "copy" }],
  ["page:", { scope: "page", term: "" }],
  [" thread: foo ", { scope: null, term: "thread: foo" }],
  ["fix: the cart", { scope: null, term: "fix: the cart" }],
])("%j asks for %o", (text, query) => {
  expect(parsePaletteQuery(text)).toEqual(query);
});

test("a query keeps its words when it changes its scope", () => {
  expect(withScope("copy link", "action")).toBe("action: copy link");
  expect(withScope("action: copy link", "page")).toBe("page: copy link");
  expect(withScope("page: copy link", null)).toBe("copy link");
});

const open = () => {};
/**
 * The id ends in the title's length, 34 and 7 for the two threads below, so titles of equal length
 * would share an id.
 */
const thread = (title: string, latestPrompt = "") =>
  threadRow(
    {
      id: `3f2504e0-4f89-11d3-9a0c-${title.length.toString().padStart(12, "0")}`,
      title,
      latestPrompt,
      projectName: "Web shop",
      projectSlug: "web-shop",
      latestStatus: "preparing",
      boardState: "working",
    } as Parameters<typeof threadRow>[0],
    open,
  );
const action = (label: string, keywords: string) =>
  actionRow({ id: `thread:${label}`, label, keywords, icon: "i-ph-link", run: open } satisfies PaletteCommand);
const page = (label: string, keywords: string) =>
  pageRow({ id: label, label, keywords, icon: {}, to: { kind: "threads" } }, false, open);

/**
 * The second thread says "forget" only in its latest prompt, so finding it by that word shows that
 * more than the label is searched.
 */
const rows = {
  threads: [thread("Settings page forgets the language"), thread("Ship it", "Why does the cart forget its lines?")],
  passages: new Map(),
  loading: false,
  actions: [action("Copy thread link", "share url clipboard")],
  pages: [page("Settings", "preferences"), page("Notification settings", "account")],
  prompts: [],
};

// Labels come in the order of the columns: threads, then actions, pages and prompts. In "cart
// web-shop" one word is in the latest prompt and the other in the project slug, since each word
// may match in a different field.
test.each([
  ["", ["Settings page forgets the language", "Ship it", "Copy thread link", "Settings", "Notification settings"]],
  ["settings", ["Settings page forgets the language", "Settings", "Notification settings"]],
  ["cart web-shop", ["Ship it"]],
  ["3f2504e0", ["Settings page forgets the language", "Ship it"]],
  ["thread: forget", ["Settings page forgets the language", "Ship it"]],
  ["page: settings", ["Settings", "Notification settings"]],
  ["action:", ["Copy thread link"]],
  ["clipboard", ["Copy thread link"]],
  ["nothing like it", []],
])("%j finds %j", (query, labels) => {
  const { columns } = paletteResults(query, rows);
  expect(columns.flat().flatMap((group) => group.rows.map(({ label }) => label))).toEqual(labels);
});

test("a thread stands with what was said in it only where its name doesn't tell of it", () => {
  const [{ row }] = [rows.threads[1]!];
  // Passages are keyed by the bare thread id, without the prefix that row ids carry.
  const passages = new Map([[row.id.replace("thread:", ""), { ...row, id: "passage", label: "Said" }]]);
  const found = (query: string) => paletteResults(query, { ...rows, passages }).columns[0]!.flatMap(({ rows }) => rows);
  expect(found("ship").map(({ label }) => label)).toEqual(["Ship it"]);
  // No thread row matches "customs", so nothing hides the passage. Passages are not matched
  // against the query here, which is why it shows all the same.
  expect(found("customs").map(({ label }) => label)).toEqual(["Said"]);
});

test("Enter chooses what the words name best, on either side", () => {
  const best = (query: string) => paletteResults(query, rows).best;
  // The page's label equals the term and ranks 4, while the thread's only starts with it and ranks
  // 3, so the page wins although threads come first.
  expect(best("settings")).toBe("page:Settings");
  expect(best("language")).toBe(rows.threads[0]!.row.id);
  // Without a term every row ranks 0, and the first of the equals is the first thread.
  expect(best("")).toBe(rows.threads[0]!.row.id);
  expect(best("nothing like it")).toBeUndefined();
});

// Digits count from 1 among the threads shown, so with two threads Digit3 finds nothing. ArrowLeft
// is neither a letter nor a digit key and is turned away before any lookup.
test.each([
  ["Digit2", "Ship it"],
  ["Digit3", undefined],
  ["KeyL", "Copy thread link"],
  ["KeyX", undefined],
  ["ArrowLeft", undefined],
])("Alt with %s chooses %s", (code, label) => {
  const commands: PaletteCommand[] = [
    { id: "thread:copy-link", label: "Copy thread link", icon: "i-ph-link", shortcut: "l", run: open },
  ];
  expect(rowForKey(code, paletteResults("", rows).threads, commands)?.label).toBe(label);
});

test("the newest load wins, and a list that fails leaves the others", async () => {
  const answers: PromiseWithResolvers<never[]>[] = [];
  let promptsFail = false;
  const lists = createPaletteLists({
    // push returns the new length, so the index less 1 is that of the promise just added:
    // answers[0] belongs to the first load.
    threads: () => answers[answers.push(Promise.withResolvers()) - 1]!.promise,
    savedPrompts: async () => {
      if (promptsFail) throw new Error("gone");
      return [{ id: "p", name: "Review", prompt: "Review it" }];
    },
  });
  const first = lists.load();
  const second = lists.load();
  answers[1]!.resolve(["second"] as unknown as never[]);
  await second;
  // By now the second load is done, so this rejection must not set failed or touch the list.
  answers[0]!.reject(new Error("late"));
  await first;
  expect([lists.threads.value, lists.loading.value, lists.failed.value]).toEqual([["second"], false, false]);

  promptsFail = true;
  const third = lists.load();
  answers[2]!.reject(new Error("no answer"));
  await third;
  // Both sources fail in the third load, yet the thread list and the one prompt from the second
  // load stay.
  expect([lists.threads.value, lists.failed.value]).toEqual([["second"], true]);
  expect(lists.savedPrompts.value).toHaveLength(1);
});
