/*
 * Checks which run's context a thread shows and how stored receipts and events become that view.
 * The fixture inserts runs, receipts and events directly, and its view helper calls
 * localRunContext and also holds the answer against the shared schema. The tests then vary run
 * kinds, receipt order and malformed payloads.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { runContextViewSchema } from "#shared/product/run-context.ts";
import { temporaryDatabase } from "#test/database.ts";
import { localRunContext } from "./run-context.ts";

/**
 * A complete manifest of the one version that is read. Its entry names no run, so tests add a
 * runId where a prompt preview is wanted.
 */
const MANIFEST = {
  version: 1,
  capturedAt: "2026-01-01T00:00:00.000Z",
  engineId: "codex:gpt",
  model: "gpt",
  contextWindow: null,
  inputBudget: 1_000,
  estimatedTokens: { total: 5, systemPrompt: 1, context: 1, freshFiles: 1, prompt: 2 },
  systemPromptBlocks: [{ label: "Persona", tokens: 1 }],
  entries: [{ source: "run", role: "user", tokens: 1, native: 0 }],
  compaction: null,
};

async function fixture() {
  const database = await temporaryDatabase();
  const { sqlite } = database;
  sqlite.exec(`
    INSERT INTO projects (id, name, slug, created_at) VALUES ('p', '', '', '');
    INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', 'p', '', '', '');
  `);
  // The minute fills a single digit of the timestamp, so it must be 0 to 9. With started_at unset,
  // this submission time orders the runs, and tests give each run a minute of its own because ids
  // are random.
  const add = (
    prompt: string,
    minute: number,
    { status = "done", bot = null as string | null, parent = null as string | null } = {},
  ) => {
    const id = randomUUID();
    sqlite
      .prepare(
        `INSERT INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at, bot_slug, parent_run_id)
         VALUES (?, 't', '', '{}', ?, ?, ?, ?, ?)`,
      )
      .run(id, status, prompt, `2026-01-01T00:0${minute}:00.000Z`, bot, parent);
    return id;
  };
  // The receipts share one created_at, so the rowid, and thus the order of these calls, decides
  // which is later.
  const report = (runId: string, kind: string, payload: unknown) =>
    sqlite
      .prepare(
        "INSERT INTO usage_receipts (id, run_id, receipt_key, write_json, created_at) VALUES (?1, ?2, ?1, ?3, '')",
      )
      .run(randomUUID(), runId, JSON.stringify({ kind: "direct", writeId: "w", payload: { kind, payload } }));
  const finish = (runId: string, seq: number, result: object) =>
    sqlite
      .prepare("INSERT INTO run_events (run_id, seq, event_json) VALUES (?, ?, ?)")
      .run(runId, seq, JSON.stringify({ kind: "done", data: { result } }));
  /** As main hands it to a window. */
  const view = () => {
    const answer = localRunContext(database, "t");
    // The schema wants Date objects where the answer has text, so only the checked copy is
    // converted; tests compare the answer itself.
    runContextViewSchema.parse({
      ...answer,
      run: answer.run && { ...answer.run, startedAt: new Date(answer.run.startedAt) },
      lineage: answer.lineage.map((summary) => ({ ...summary, runStartedAt: new Date(summary.runStartedAt) })),
    });
    return answer;
  };
  return { database, add, report, finish, view };
}

test("the latest run of the conversation that has a manifest is shown with what it was handed", async () => {
  const { database, add, report, finish, view } = await fixture();
  expect(() => localRunContext(database, "none")).toThrow("Thread not found.");
  const first = add(`  Build\n\t the ${"long ".repeat(40)}`, 1);
  const second = add("Mend it", 2, { status: "running" });
  add("Not started", 3, { status: "queued" });
  const aside = add("Why?", 4, { bot: "contextual-ask" });
  const child = add("Review", 5, { parent: second });
  // The aside and the child run are later than the first run and have manifests too, yet neither
  // belongs to the thread's own conversation. The queued run does, but has no manifest and is
  // passed over.
  for (const run of [first, aside, child]) report(run, "contextManifest", MANIFEST);
  expect(view().run?.id).toBe(first);

  report(second, "contextManifest", { ...MANIFEST, model: "old" });
  const entry = MANIFEST.entries[0]!;
  // Replaces the manifest with model "old", since the last one of a run counts. Of its entries
  // only the first gets a preview: the aside is not among the conversation's prompts, and the
  // third names no run.
  report(second, "contextManifest", {
    ...MANIFEST,
    entries: [{ ...entry, runId: first }, { ...entry, runId: aside }, entry],
    compaction: { droppedCount: 1, forcedCount: 0, summarized: true, folded: [{ ...entry, runId: second }] },
  });
  finish(second, 1, { usage: { inputTokens: 1, cacheRead: 1 } });
  // The done event with the highest seq wins. A cacheRead that is no number becomes null without
  // spoiling the rest, and a contextTokens of 0 is read as not given.
  finish(second, 2, { usage: { inputTokens: 90, cacheRead: "many" }, contextTokens: 0, firstRequestTokens: 40 });
  const { run, manifest, providerUsage } = view();
  expect(run).toEqual({
    id: second,
    prompt: "Mend it",
    startedAt: "2026-01-01T00:02:00.000Z",
    status: "streaming",
    model: "",
  });
  // Collapsed and trimmed, the prompt has 209 characters, over the limit of 140, so 139 are kept
  // and the ellipsis makes 140.
  const preview = `Build the ${"long ".repeat(40)}`.slice(0, 139) + "…";
  expect(manifest?.model).toBe("gpt");
  expect(manifest?.entries.map(({ promptPreview }) => promptPreview)).toEqual([preview, null, null]);
  expect(manifest?.compaction?.folded[0]?.promptPreview).toBe("Mend it");
  expect(providerUsage).toEqual({ firstRequestTokens: 40, contextTokens: null, inputTokens: 90, cacheRead: null });
});

// The run is chosen by the receipt's kind alone, before the payload is parsed, so an unreadable
// manifest does not make an older run appear instead.
test("a manifest of another version selects its run, but is not shown", async () => {
  const { add, report, view } = await fixture();
  const run = add("Go", 1);
  report(run, "contextManifest", { ...MANIFEST, version: 2 });
  expect(view()).toMatchObject({ run: { id: run }, manifest: null, providerUsage: null, lineage: [] });
});

test("the thread's summaries are listed without a manifest too, the earliest run first", async () => {
  const { add, report, view } = await fixture();
  // The later run is inserted first, so only sorting by start time can put "Early" in front.
  const [late, early] = [add("Late", 2), add("Early", 1, { bot: "db-browser-ask" })];
  report(late, "compactionSummary", { text: "12345", tailStartRunId: late });
  report(late, "summarizer", { text: "no summary" });
  // An anchor that is no string becomes null and the summary stays. The empty payload after it is
  // dropped and uses up no ordinal.
  report(late, "compactionSummary", { text: "second", tailStartRunId: 7 });
  report(late, "compactionSummary", {});
  report(early, "compactionSummary", { text: "third", tailStartRunId: early });
  const common = { relayed: true, tokens: 2 };
  const lateRun = { ...common, runId: late, runPrompt: "Late", runStartedAt: "2026-01-01T00:02:00.000Z" };
  // The early run belongs to a side bot: its own prompt comes from the receipt's join, but its
  // anchor is looked up among the conversation's runs and finds none.
  expect(view()).toEqual({
    run: null,
    manifest: null,
    providerUsage: null,
    lineage: [
      {
        ...common,
        runId: early,
        runPrompt: "Early",
        runStartedAt: "2026-01-01T00:01:00.000Z",
        ordinal: 0,
        anchorRunId: early,
        anchorPrompt: null,
        text: "third",
      },
      { ...lateRun, ordinal: 0, anchorRunId: late, anchorPrompt: "Late", text: "12345" },
      { ...lateRun, ordinal: 1, anchorRunId: null, anchorPrompt: null, text: "second" },
    ],
  });
});
