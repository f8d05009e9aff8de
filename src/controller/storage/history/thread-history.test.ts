/*
 * Tests the history of a thread against a temporary database: searching, paged reading, context
 * windows and compaction summaries. The helper threadWithHistory builds the store with an
 * attachment source that fails, and its answered function makes finished runs whose answer is a
 * single text event. The tests then change rows directly where a run has to become a side
 * question.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { temporaryRuns } from "#test/runs.ts";
import { Usage } from "../../pricing/usage.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import { readTranscript } from "../../streams/run-reads.ts";
import type { Run } from "../runs/run.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../runs/run-kinds.ts";
import { ContextWindows } from "./context-windows.ts";
import { latestCompactionSummary, latestContextWindow, latestFinishedRuns } from "./stored-context.ts";
import { ThreadHistory } from "./thread-history.ts";

async function threadWithHistory() {
  const side = await temporaryRuns();
  const { database, sqlite, runs, threadId } = side;
  const failures: string[] = [];
  // Throws at each call, so the tests also show that a run stays searchable when its attachments
  // cannot be had.
  const attachments = {
    runContents: () => {
      throw new Error("gone");
    },
  };
  const bus = createSqliteRunBus(database);
  const history = new ThreadHistory({
    database,
    attachments,
    transcript: (runId) => readTranscript(bus, runId),
    log: (message) => failures.push(message),
  });
  const insert = sqlite.prepare("INSERT INTO run_events (run_id, seq, event_json, ts) VALUES (?, ?, ?, 0)");
  return {
    ...side,
    history,
    failures,
    /** A run that ended with this answer. */
    answered(prompt: string, answer: string) {
      const run = side.submit({ prompt, engineId: "api:custom-openai/qwen3:8b" });
      // The part id "p" is what makes the entry key "text:p:0" that the tests ask for.
      const part: TarnEvent = { kind: "message.part", data: { partId: "p", type: "text", text: answer, final: true } };
      insert.run(run.id, 1, JSON.stringify(part));
      return side.bring(run, "done");
    },
    scope: { runId: randomUUID(), threadId },
    runs,
  };
}

test("a search finds words, whatever else stands in the question, and tells the latest prompts", async () => {
  const { history, answered, scope, failures, newThread } = await threadWithHistory();
  const run = answered("Where do we ship?", "We ship to Ghent and Łódź.");
  answered("And when?", "On Fridays.");
  const search = (query: string, threadId = scope.threadId) => history.search({ ...scope, threadId }, { query });
  // The stray quote, the operators and the open bracket must not break the query, and the
  // lower-case word has to find "Łódź".
  expect((await search('łódź" OR NOT (')).matches).toMatchObject([
    { runId: run.id, entryKey: "text:p:0", role: "assistant", preview: "We ship to Ghent and <b>Łódź</b>." },
  ]);
  // This query holds no word at all, so nothing matches, yet the answer still carries the recent
  // prompts.
  expect(await search("--")).toMatchObject({ matches: [], nextOffset: null, indexingRemaining: false });
  expect((await search("--")).recentUserMessages.map(({ text }) => text)).toEqual(["Where do we ship?", "And when?"]);
  // A search from another thread must not see this thread's answer.
  expect((await search("Ghent", newThread())).matches).toEqual([]);
  // One message for each of the two runs. The later searches add none, since the runs are not
  // indexed again.
  expect(failures).toHaveLength(2);
});

test("a search takes a few runs into the index at a time, and pages through what it finds", async () => {
  const { history, answered, scope } = await threadWithHistory();
  for (let count = 0; count < 10; count++) answered("", `Shoe ${count}`);
  // Ten runs are more than one search takes into the index, so some remain. Five matches fill the
  // first page, and the second search indexes the rest and returns matches six to ten.
  expect(await history.search(scope, { query: "shoe" })).toMatchObject({ indexingRemaining: true, nextOffset: 5 });
  const last = await history.search(scope, { query: "shoe", offset: 5 });
  expect(last).toMatchObject({ indexingRemaining: false, nextOffset: null });
  expect(last.matches).toHaveLength(5);
});

test("an entry is read in pages, also before it is in the index", async () => {
  const { history, answered, submit, scope } = await threadWithHistory();
  // The emoji takes offsets 3,999 and 4,000, so a page that ended at 4,000 would cut it in half.
  // The whole answer has 44,001 units, more than the 32,000 of one entry, and so continues in
  // "text:p:1".
  const run = answered("Go", `${"x".repeat(3_999)}😀${"y".repeat(40_000)}`);
  // The same reads run twice: the first round before indexRun, the second after it, and both have
  // to give the same answers.
  for (const entryKey of ["text:p:0", "text:p:0"]) {
    const first = await history.read(scope, { runId: run.id, entryKey });
    expect(first).toMatchObject({ nextOffset: 3_999, totalChars: 32_000, nextEntryKey: "text:p:1" });
    expect((await history.read(scope, { runId: run.id, entryKey, offset: 3_999 })).text).toMatch(/^😀y/);
    await expect(history.read(scope, { runId: run.id, entryKey, offset: 4_000 })).rejects.toThrow(
      "Offset splits a character.",
    );
    await history.indexRun(run.id);
  }
  // A run that has not started can already be read by its prompt, but it has no final answer, so
  // that key is not found.
  const waiting = submit({ prompt: "Next" });
  expect((await history.read(scope, { runId: waiting.id, entryKey: "prompt:0" })).text).toBe("Next");
  await expect(history.read(scope, { runId: waiting.id, entryKey: "final:0" })).rejects.toThrow(
    "not found in this thread.",
  );
});

test("a fresh window is kept once, and stands for the older history when its run has ended", async () => {
  const {
    database,
    sqlite,
    submit,
    bring,
    scope: { threadId },
    history,
    answered,
  } = await threadWithHistory();
  const windows = new ContextWindows(database);
  const run = bring(submit({ engineId: "api:custom-openai/qwen3:8b" }), "running");
  const scope = { runId: run.id, threadId };
  const handoff = { goal: "Sell shoes", constraints: ["No plastic"], decisions: [], unfinished: [], sources: [] };
  const write = {
    id: randomUUID(),
    toolCallId: "t",
    batchToolCallIds: ["t"],
    handoff,
    fromTokens: 9,
    toTokens: 1,
    archive: [{ key: "a:0", role: "assistant", text: "Leather it is." }],
  };
  windows.save(scope, write);
  // The window is stored, but its run is still running, and only windows of ended runs count.
  expect(latestContextWindow(database, threadId)).toBeUndefined();
  bring(run, "done");
  // The repeat comes after the run has ended and still gets the id instead of an error.
  expect(windows.save(scope, write)).toEqual({ id: write.id });
  expect(latestContextWindow(database, threadId)).toMatchObject({ runId: run.id, handoff, batchToolCallIds: ["t"] });
  // Leaving out the only run that has a window leaves nothing to return.
  expect(latestContextWindow(database, threadId, run.id)).toBeUndefined();
  const setSlug = sqlite.prepare("UPDATE runs SET bot_slug = ? WHERE id = ?");
  // With this slug the run counts as a side question, whose windows do not stand for the thread's
  // own work. Setting it back to null undoes that for the checks below.
  setSlug.run(CONTEXTUAL_ASK_BOT_SLUG, run.id);
  expect(latestContextWindow(database, threadId)).toBeUndefined();
  setSlug.run(null, run.id);
  // "Leather" stands in the archive entry and "plastic" in the handoff note, so one of the words
  // is enough for a match.
  expect((await history.search({ ...scope, runId: "" }, { query: "leather plastic" })).matches).toHaveLength(2);

  const other = { ...write, handoff: { ...handoff, goal: "Sell hats" } };
  expect(() => windows.save(scope, other)).toThrow("Context window identity already used.");
  // A new id gets past the identity check and then fails because the run has ended.
  expect(() => windows.save(scope, { ...write, id: randomUUID() })).toThrow("This run is no longer active.");
  // The engine is checked before the id is looked up, so this error comes first although the id is
  // already used.
  const codex = submit({ engineId: "codex:gpt-5.5" });
  expect(() => windows.save({ ...scope, runId: codex.id }, write)).toThrow("supported only on API models.");
  // The left side runs first, so the new run is finished by the time latestFinishedRuns looks for
  // it.
  expect(answered("", "").id).toBe(latestFinishedRuns(database)[0]?.runId);
});

test("the latest summary is the one of the latest run that made one", async () => {
  const { database, sqlite, answered, threadId } = await threadWithHistory();
  const [first, second] = [answered("1", "a"), answered("2", "b")];
  const usage = new Usage(database);
  const summarize = (run: Run, text: string, tailStartRunId = first.id) =>
    usage.record(run.id, { kind: "direct", payload: { kind: "compactionSummary", payload: { text, tailStartRunId } } });
  // Recorded in the reverse order of the runs, to show that the start of the run decides and not
  // the order of the receipts.
  summarize(second, "new");
  summarize(first, "old");
  expect(latestCompactionSummary(database, threadId)).toMatchObject({ text: "new", tailStartRunId: first.id });
  expect(latestCompactionSummary(database, threadId, second.id)?.text).toBe("old");

  const aside = answered("By the way", "c");
  sqlite.prepare("UPDATE runs SET bot_slug = ? WHERE id = ?").run(CONTEXTUAL_ASK_BOT_SLUG, aside.id);
  // The random id belongs to no run of the thread, so the join drops this summary although it was
  // recorded later than "new".
  summarize(second, "of a worker", randomUUID());
  // Here the tail is the side question itself, which is no main run, so this one is dropped as
  // well.
  summarize(aside, "of the side question", aside.id);
  expect(latestCompactionSummary(database, threadId)?.text).toBe("new");
  // The same side question counts once its summary ends at a main run. It started last, so it now
  // wins over "new", and the anchor time is that of the tail run.
  summarize(aside, "of the thread", second.id);
  expect(latestCompactionSummary(database, threadId)).toMatchObject({
    text: "of the thread",
    tailStartRunId: second.id,
    anchorStartedAt: second.startedAt,
  });
});
