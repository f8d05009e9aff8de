/*
 * Runs the history fold against temporary stores and a scripted model server, and checks what the
 * next run would load. `longThread` builds a thread of finished runs and returns the fold together
 * with its stores, so a test can add runs, request a fold and compare the replayed runs with the
 * summary. The run ids are kept in order, which lets a slice of `ids` say exactly which runs are
 * replayed.
 */
import { expect, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { type ModelStep, modelServer } from "#test/model-server.ts";
import { model } from "#test/provider-records.ts";
import { temporaryThreads } from "#test/threads.ts";
import type { ModelTarget } from "../classifier/model-target.ts";
import { Usage } from "../pricing/usage.ts";
import { RunAttachments } from "../storage/attachments.ts";
import { Settings } from "../storage/settings.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";
import { LocalHistoryFold } from "./history-fold.ts";
import { loadLocalHistory } from "./preparation/load-history.ts";

const target: ModelTarget = {
  provider: "ollama",
  engineId: "api:custom-openai/scripted",
  reasoningLevel: "auto",
  option: model("api:custom-openai/scripted", { provider: "custom-openai", contextWindow: 32_768 }),
  runtime: {},
};
/**
 * Ten thousand characters for each answer, so that a few runs are enough to outgrow the history
 * window.
 */
const LONG = "word ".repeat(2_000);

/** A thread of long runs, each of which wrote a file, and a local model that summarizes them. */
async function longThread(runCount: number, answer: () => ModelStep, words = LONG) {
  const server = await modelServer(() => answer());
  const stores = await temporaryThreads();
  const { database, runs, start, submit } = stores;
  const bus = createSqliteRunBus(database);
  const log = vi.fn();
  // An object, so a test can switch the model off and on after the fold has been built with these
  // options.
  const isReady = { value: true };
  const options = {
    database,
    runs,
    bus,
    attachments: new RunAttachments(database, log),
    usage: new Usage(database),
    settings: new Settings(database),
    selection: {
      target: async () =>
        isReady.value
          ? ({ ok: true, target } as const)
          : ({ ok: false, failureReason: "missing_models", message: "" } as const),
    },
    transport: { env: {}, ollamaBaseUrl: server.url, apiKey: () => Promise.reject() },
    installationId: database.installationId,
    folded: vi.fn(),
    log,
  };
  const { thread, firstRun } = start();
  // Takes a run through its states and publishes its events while it is running. Each run writes a
  // file named after its index, so the summary's file list shows which runs were folded: run 3
  // leaves `3.ts`.
  const end = async (runId: string, index: number) => {
    runs.transition(runId, "preparing");
    runs.transition(runId, "running");
    const events: TarnEvent[] = [
      { kind: "tool.call", data: { id: "t", name: "Write", args: { path: `${index}.ts` }, startedAt: index } },
      { kind: "message.part", data: { partId: "p", type: "text", text: `Answer ${index}. ${words}`, final: true } },
    ];
    for (const event of events) await bus.publish(runId, event);
    runs.transition(runId, "done");
    return runId;
  };
  // Each run is ended before the next is submitted, which keeps the ids in the order of the
  // history.
  const ids = [await end(firstRun.id, 0)];
  for (let index = 1; index < runCount; index++)
    ids.push(await end(submit(thread.id, { prompt: `Prompt ${index}` }).id, index));
  const history = () => loadLocalHistory(options, { threadId: thread.id });
  // Another fold over the same stores stands for a restart: what was held in memory is gone, what
  // was stored in the settings remains.
  const build = () => new LocalHistoryFold(options);
  return { ...stores, ...options, server, ids, isReady, threadId: thread.id, fold: build(), build, end, history };
}

const summary = (port: number) => ({ text: `## Goal\nSell hats\n## Constraints\n- The port is ${port}` });

test("runs that slid out of the history are summarized, and each later summary takes the one before in", async () => {
  // Goes up with each answer, so the port in a stored summary tells which answer it came from.
  let port = 8_000;
  const { end, fold, folded, history, ids, server, sqlite, submit, threadId } = await longThread(17, () =>
    summary(++port),
  );
  // Seventeen long runs are one too few: nothing is due, and the model isn't asked.
  fold.request(ids[16]!);
  await fold.idle();
  expect(server.prompts).toEqual([]);

  // The eighteenth run makes the fold due. Runs 0 to 9 go into the summary and 10 to 17 stay.
  ids.push(await end(submit(threadId).id, 17));
  fold.request(ids[17]!);
  await vi.waitFor(() => expect(folded).toHaveBeenCalledWith(threadId, ids[17]));
  const loaded = (await history())!;
  // The latest eight are replayed.
  expect(loaded.prior.map(({ id }) => id)).toEqual(ids.slice(10));
  expect(loaded.historyContext.seed?.text).toBe(
    `## Goal\nSell hats\n## Constraints\n- The port is ${port}\n\n## Modified Files\n${ids
      .slice(0, 10)
      .map((_, index) => `- ${index}.ts`)
      .join("\n")}`,
  );
  // Each prompt to the model leaves a receipt with the role "summarizer". The summary itself is
  // written last, and its payload has no role, hence the null at the end.
  const calls = sqlite
    .prepare("SELECT write_json ->> '$.payload.role' AS role FROM usage_receipts ORDER BY rowid")
    .all();
  expect(calls.map(({ role }) => role)).toEqual([...server.prompts.map(() => "summarizer"), null]);

  // Ten more runs make 28, so runs 10 to 19 join the summary and the last eight, from 20 on, are
  // replayed.
  for (let index = 18; index < 28; index++) ids.push(await end(submit(threadId).id, index));
  const before = server.prompts.length;
  // Of several that end meanwhile only the last counts.
  for (const id of ids.slice(25)) fold.request(id);
  await fold.idle();
  expect((await history())!.prior.map(({ id }) => id)).toEqual(ids.slice(20));
  // The first prompt of the second fold carries the stored summary, but without its file list.
  // That list is kept outside the model's text, so `0.ts` is still in the seed although no
  // scripted answer names a file.
  const [asked] = server.prompts.slice(before).map(({ body }) => body.messages[1].content);
  expect(asked).toContain("previous summary");
  expect(asked).toContain("- The port is 800");
  expect(asked).not.toContain("## Modified Files");
  expect((await history())!.historyContext.seed?.text).toContain("- 0.ts\n");
});

// Short runs slide out by their number and not by their length: of 75, the first 25 are summarized
// and 50 are replayed. The last file in the summary is therefore `24.ts`.
test("of many short runs each is replayed or summarized", async () => {
  const { fold, history, ids } = await longThread(75, () => summary(1), "");
  expect((await history())!.prior).toHaveLength(75);
  fold.request(ids.at(-1)!);
  await fold.idle();
  const { prior, historyContext } = (await history())!;
  expect(prior.map(({ id }) => id)).toEqual(ids.slice(25));
  expect(historyContext.seed?.text).toContain("- 24.ts");
});

test("without a model nothing is lost, and the next start makes up for it once", async () => {
  const { build, fold, history, ids, isReady, log, server } = await longThread(18, () => summary(1));
  isReady.value = false;
  fold.request(ids[17]!);
  await fold.idle();
  expect(log).toHaveBeenCalledWith(expect.stringContaining("no classification model is ready"));
  // All 18 runs are still replayed, since no summary was stored to stand in for them.
  expect((await history())!.prior).toHaveLength(18);

  isReady.value = true;
  // A fold that found no model isn't remembered as checked, so the new instance takes the thread
  // up again. After it succeeds, the setting names the latest run and the second `recover` skips
  // the thread.
  expect(await build().recover()).toBe(1);
  expect((await history())!.prior).toHaveLength(8);
  const { length } = server.prompts;
  expect(await build().recover()).toBe(0);
  expect(server.prompts).toHaveLength(length);
});

// The answer is well formed but ends with the stop reason "length", which alone is enough to
// refuse it.
test("a summary that was cut off is not kept, and one of full length has room", async () => {
  const { fold, history, ids, log, server } = await longThread(18, () => ({ ...summary(1), stop: "length" }));
  fold.request(ids[17]!);
  await fold.idle();
  expect(log).toHaveBeenCalledWith(expect.stringContaining("The summarizer's answer became too long and was cut off."));
  expect((await history())!.prior).toHaveLength(18);
  expect(server.prompts[0]!.body.options.num_predict).toBeGreaterThan(2_500);
});

test("a quit cuts a fold off, and stores nothing of it", async () => {
  // The model never answers, so only `close` can end the call.
  const { fold, history, ids, log, server } = await longThread(18, () => ({ until: new Promise(() => {}) }));
  fold.request(ids[17]!);
  // Makes sure that the call is under way; a close before it would test nothing but the refusal to
  // start.
  await vi.waitFor(() => expect(server.prompts).toHaveLength(1));
  await fold.close();
  expect(log).toHaveBeenCalledWith(expect.stringContaining("The summarizer call was cancelled."));
  expect((await history())!.prior).toHaveLength(18);
  // After `close` a request is ignored, so the count of prompts stays at one.
  fold.request(ids[17]!);
  expect(server.prompts).toHaveLength(1);
});
