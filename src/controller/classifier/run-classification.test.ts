/*
 * Runs the classification of prompts and responses against temporary threads in SQLite and a
 * scripted model server. RunClassification hands a run to LocalClassifier, which asks the model;
 * the outcome lands on the run, and the usage in receipts. The tests then read runs, threads,
 * receipts and the server's list of requests, where the number of requests shows whether something
 * was asked twice. Calls that are not awaited go on in the background, so those tests poll until
 * the result is stored. The last test needs none of this and checks decideRunMode alone.
 */
import { expect, test, vi } from "vitest";
import { decideRunMode } from "#lib/agent-runs/mode-resolution.ts";
import type { ModelStep } from "#test/model-server.ts";
import { modelServer } from "#test/model-server.ts";
import { model } from "#test/provider-records.ts";
import { temporaryThreads } from "#test/threads.ts";
import { Usage } from "../pricing/usage.ts";
import type { ModelTarget } from "./model-target.ts";
import { RunClassification } from "./run-classification.ts";
import { LocalClassifier } from "./service.ts";

/**
 * The provider decides the way to the model, not the engine id: "ollama" leads to the scripted
 * server by ollamaBaseUrl, and no API key is unlocked. It also gives the maker's name in
 * "ollama/scripted".
 */
const target: ModelTarget = {
  provider: "ollama",
  engineId: "api:custom-openai/scripted",
  reasoningLevel: "auto",
  option: model("api:custom-openai/scripted", { provider: "custom-openai" }),
  runtime: {},
};

/** Threads whose runs are classified by a local model that answers from the script. */
async function classifiedThreads(...script: ModelStep[]) {
  const server = await modelServer(script);
  const stores = await temporaryThreads();
  const { database, runs, sqlite } = stores;
  const usage = new Usage(database);
  const log = vi.fn();
  const changed = vi.fn();
  // A mock, so that a later test can let the search for a model fail.
  const found = vi.fn(async () => ({ ok: true as const, target }));
  const classifier = new LocalClassifier({
    selection: { target: found },
    usage,
    installationId: database.installationId,
    transport: { env: {}, ollamaBaseUrl: server.url, apiKey: () => Promise.reject() },
    log,
  });
  const classification = new RunClassification({ ...stores, classifier, activity: { change: changed }, log });
  // Reads the receipts in the order in which they were written, which the tests compare by
  // position.
  const receipts = (runId: string) =>
    sqlite
      .prepare("SELECT write_json AS write FROM usage_receipts WHERE run_id = ? ORDER BY rowid")
      .all(runId)
      .map(({ write }) => JSON.parse(write as string).payload);
  // Ends a run directly in the database, since no engine works here, and reads it again because
  // the object from before still has the old status.
  const done = (runId: string) => {
    sqlite.prepare("UPDATE runs SET status = 'done', ended_at = submitted_at WHERE id = ?").run(runId);
    return runs.get(runId);
  };
  return { ...stores, server, usage, log, changed, found, classifier, classification, receipts, done };
}

const sneakers = { text: JSON.stringify({ intent: "research", title: "Prices of sneakers", taskSize: "large" }) };

// The blank first answer counts as a failed attempt and leads to a second request. Both used
// tokens, so there are two receipts for one classification, the first with the 7 input tokens of
// the blank answer.
test("a prompt is classified once and names its thread, and what that used is on record", async () => {
  const { changed, classification, receipts, runs, server, start, threads } = await classifiedThreads(
    { text: " ", usage: { input: 7 } },
    sneakers,
  );
  const { firstRun, thread } = start({ intent: { prompt: "What do sneakers cost?" } });
  classification.prompt(firstRun);
  await vi.waitFor(() => expect(runs.get(firstRun.id).classification).not.toBeNull());
  const stored = runs.get(firstRun.id);
  expect(stored).toMatchObject({
    classifiedMode: "research",
    classification: {
      taskSize: "large",
      classifierModel: "ollama/scripted",
      attempts: [{ reason: "empty_response" }, { status: "success", tokens: { prompt: 10 } }],
    },
  });
  expect(threads.get(thread.id)).toMatchObject({ title: "Prices of sneakers", titleSource: "classifier" });
  expect(changed).toHaveBeenCalledWith(thread.id);
  expect(receipts(firstRun.id)).toMatchObject([
    { purpose: "prompt", inputTokens: 7, providerCost: 0, status: "complete" },
    { purpose: "prompt", model: "scripted", credentialKind: "desktop-local" },
  ]);
  // The run as stored already has its classification, so the two requests from before stay the
  // only ones.
  classification.prompt(stored);
  expect(server.prompts).toHaveLength(2);
});

test("the mode before tells what a short prompt means, and a thread with a title costs nothing more", async () => {
  const { classification, runs, server, sqlite, start, submit, threads } = await classifiedThreads({ text: "no idea" });
  const { firstRun, thread } = start();
  // Gives the first run a mode without a request to the model, so that the request for "go on" is
  // the first on the server.
  sqlite.prepare("UPDATE runs SET mode = 'implementing' WHERE id = ?").run(firstRun.id);
  const run = submit(thread.id, { prompt: "go on" });
  await classification.prompt(run);
  expect(server.prompts[0]!.body.messages[1].content).toContain('"implementing"');
  const { classification: stored, classifiedMode } = runs.get(run.id);
  // "no idea" is not the JSON that is needed. The run then gets a classification marked as failed,
  // with a title made from the prompt itself: "go on" becomes "Go on".
  expect(stored).toMatchObject({ failed: true, failureReason: "all_attempts_failed", title: "Go on" });
  expect([classifiedMode, threads.get(thread.id).title]).toEqual(["asking", "Go on"]);
  // The requests so far belong to the failed classification. The prompt "more" has to add none to
  // them, as the thread has its title by now.
  const { length } = server.prompts;
  await classification.prompt(submit(thread.id, { prompt: "more" }));
  expect(server.prompts).toHaveLength(length);
});

const question = {
  text: JSON.stringify({
    requestFulfilled: false,
    blockingRequest: "Which colour?",
    nextStep: "reply_in_chat",
    reason: "choice",
    summary: "Choose a colour",
  }),
};

test("a response is classified once, and a failure asks nothing of the person", async () => {
  const { changed, classification, done, runs, server, start } = await classifiedThreads(question, {
    error: { status: 500 },
  });
  const [asked, failed] = [start().firstRun, start().firstRun].map(({ id }) => done(id));
  // The run that was asked about comes twice without a wait between, so the repeat arrives while
  // the first request may still be open. With the blank responses that makes six calls, of which
  // two reach the server: one for each run.
  for (const { id } of [asked!, asked!, failed!]) {
    classification.respond(id, "Which colour?");
    classification.respond(id, " ");
    if (id === asked!.id) continue;
    await vi.waitFor(() => expect(runs.get(id).responseClassification).not.toBeNull());
  }
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith(asked!.threadId, asked!.id));
  expect(runs.get(asked!.id).responseClassification).toMatchObject({ disposition: "awaiting_user", reason: "choice" });
  // The server's error 500 is stored as "complete" with failed set, so the run does not wait for
  // the person. It is not asked again either: the server has seen two requests in all.
  expect(runs.get(failed!.id).responseClassification).toMatchObject({ disposition: "complete", failed: true });
  expect(server.prompts).toHaveLength(2);
});

test("a response that waits for a pull request waits for that one alone, and no longer once it is closed", async () => {
  const url = (number: number) => `https://github.com/ada/hats/pull/${number}`;
  const asksForMerge = {
    requestFulfilled: false,
    blockingRequest: "Merge the first one.",
    nextStep: "act_elsewhere",
    awaitedAction: "pr_decision",
    awaitedPrUrls: [url(1)],
  };
  // The thread has pull requests 1 and 2, both open, while the model's answer names only the first
  // as awaited.
  const { classification, done, sqlite, start, threads } = await classifiedThreads({
    text: JSON.stringify(asksForMerge),
  });
  const { firstRun, thread } = start();
  const add = sqlite.prepare(
    `INSERT INTO thread_prs (thread_id, repo_full_name, head_repo_full_name, head_branch, base_branch, pr_number, pr_url,
       title, status, decided_at_from_github, created_at, updated_at)
     VALUES (?, 'ada/hats', 'ada/hats', ?, 'main', ?, ?, 'Fix', 'open', 1, '', '')`,
  );
  for (const number of [1, 2]) add.run(thread.id, `branch-${number}`, number, url(number));
  done(firstRun.id);
  await classification.respond(firstRun.id, "Merge the first one.");
  // Decides one pull request at a date far later than the response, then reads the attention anew
  // from the thread's row.
  const attentionAfter = (number: number, decision: string) => {
    sqlite.prepare(`UPDATE thread_prs SET ${decision} = '2999-01-01' WHERE pr_number = ?`).run(number);
    return threads.row(thread.id).latestRun!.attention;
  };
  // The order matters, as each call changes the database for the next. Merging number 2 leaves
  // "action" in place, because the response does not wait for it; closing number 1 then clears it.
  expect([attentionAfter(2, "merged_at"), attentionAfter(1, "closed_at")]).toEqual(["action", null]);
});

test("what a quit cuts off is not kept, and made up for after the next start", async () => {
  // Neither request gets an answer, so both are still open when the classifier closes.
  const never = { until: new Promise(() => {}) };
  const quitting = await classifiedThreads(never, never);
  const { classification, classifier, done, receipts, runs, server, sqlite, start, submit } = quitting;
  const { thread, firstRun: old } = start();
  const newest = submit(thread.id, { prompt: "What now?" });
  sqlite.exec("UPDATE runs SET engine_dispatch_key = id");
  for (const { id } of [old, newest]) done(id);
  classification.prompt(newest);
  classification.respond(newest.id, "Which colour?");
  // Closing before both requests have arrived would test a call that never began.
  await vi.waitFor(() => expect(server.prompts).toHaveLength(2));
  await classifier.close();
  // Waits for the work that the close has cut off; only then is it certain that nothing more is
  // written to the run. The receipts stay, though, the first as failed with its usage unknown.
  await classification.settle();
  expect(runs.get(newest.id)).toMatchObject({ classification: null, responseClassification: null });
  expect(receipts(newest.id)).toMatchObject([{ status: "failed", usageUnknown: true }, {}]);

  const asked: string[][] = [];
  // Stands for the next start: the same stores, with a classifier that only notes what it is
  // asked.
  const next = new RunClassification({
    ...quitting,
    activity: { change: () => {} },
    classifier: {
      closed: false,
      // The push runs at once and its result serves merely as the reason of the rejection. So the
      // order of calls is kept while each classification fails, and recover has to go on after
      // each failure.
      classifyPrompt: async ({ id }) => Promise.reject(asked.push([id, "prompt"])),
      classifyResponse: async ({ id }) => Promise.reject(asked.push([id, "response"])),
    },
  });
  // Gives the same response text for whichever run it is asked about. The older run is still left
  // out for its response, but not for its prompt.
  await next.recover(() => "Which colour?");
  // Nobody looks any more at what an older response asked for.
  expect(asked).toEqual([
    [newest.id, "response"],
    [newest.id, "prompt"],
    [old.id, "prompt"],
  ]);
});

test("a receipt that cannot be written is written later", async () => {
  const { classifier, found, log, receipts, start, usage } = await classifiedThreads(sneakers, sneakers);
  const { firstRun } = start();
  // Only the first write fails. After it the spy lets calls through to the real method, so the
  // retry stores the receipt and the count comes to two.
  const record = vi.spyOn(usage, "record").mockImplementationOnce(() => {
    throw new Error("The disk is full.");
  });
  await classifier.classifyPrompt(firstRun);
  expect(log).toHaveBeenCalledWith(expect.stringContaining("it will be retried"), new Error("The disk is full."));
  await vi.waitFor(() => expect(receipts(firstRun.id)).toHaveLength(1));
  expect(record).toHaveBeenCalledTimes(2);

  // From here on each write fails, so the receipt is still waiting when the classifier closes, and
  // the log is the last place that tells of it.
  record.mockImplementation(() => {
    throw new Error("The disk is full.");
  });
  await classifier.classifyPrompt(firstRun);
  await classifier.close();
  expect(log).toHaveBeenLastCalledWith(expect.stringContaining("was never recorded in the ledger"));
  // A failed search for the model does not reject the call either: it comes back as a result with
  // "classifier_error".
  found.mockRejectedValue(new Error("No settings."));
  expect(await classifier.classifyPrompt(firstRun)).toMatchObject({ failureReason: "classifier_error" });
});

// The columns are the mode in the prompt's intent, the thread's mode, and the mode and source that
// follow. A known mode in the intent comes first, then the thread's own. An unknown one does not
// fall back to the thread: "dreaming" with "research" gives "implementing" by the classifier, as
// if neither had been picked.
test.each([
  [undefined, "auto", "implementing", "classifier"],
  [undefined, null, "implementing", "classifier"],
  ["planning", "auto", "planning", "user_picked"],
  [undefined, "research", "research", "user_picked"],
  ["dreaming", "research", "implementing", "classifier"],
])("a prompt for %s in a thread set to %s is %s, by the %s", (intent, thread, mode, modeSource) => {
  expect(decideRunMode(intent, thread)).toEqual({ mode, modeSource });
});
