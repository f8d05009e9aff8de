/*
 * Checks how a conversation is put together from its stores: the order of runs, which artifacts
 * each run shows, and where usage and costs land. Threads, runs and artifacts come from temporary
 * stores, while usage and pricing are stubs that answer for the first run they are given. That
 * makes the newest run the only one with figures, and the others show what a missing entry
 * becomes.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { productConversationSchema } from "#shared/product/conversation.ts";
import { stagedFile } from "#test/runs.ts";
import { temporaryThreads } from "#test/threads.ts";
import { RunAttachments } from "../storage/attachments.ts";
import { RunArtifacts } from "../storage/run-artifacts.ts";
import { reviewFixRunId } from "../storage/runs/derived-run-ids.ts";
import type { ConversationSources } from "./load-conversation.ts";
import { loadConversation } from "./load-conversation.ts";

const costs = {
  cost: 0.5,
  costBreakdown: { input: 0.5 },
  usageAccounting: null,
  contextTokens: 900,
  contextWindow: 200_000,
  billableCost: 0,
  providerCost: 0.5,
  costBasis: "subscription",
  credentialKind: "desktop-local" as const,
};
const usage = { inputTokens: 800, outputTokens: 100, cacheRead: 0, cacheCreate: 0 };

async function fixture() {
  const stores = await temporaryThreads();
  const artifacts = new RunArtifacts(stores.database);
  // Collects what the loader hands to pricing, so that the test can check the arguments as well as
  // the result.
  const priced: unknown[] = [];
  const sources: ConversationSources = {
    ...stores,
    artifacts,
    attachments: new RunAttachments(stores.database, () => {}),
    usage: { totalsForRuns: ([newest]) => new Map([[newest!, usage]]) },
    pricing: {
      costsForRuns(runs) {
        priced.push(...runs);
        // Reads the first run without a check, so this stub throws when it is given an empty list.
        return new Map([[runs[0]!.id, costs]]);
      },
    },
  };
  return { ...stores, artifacts, sources, priced };
}

/** What main does before it checks an answer. */
function withDates(view: object): unknown {
  // Dates are turned back by key name, because JSON leaves them as strings. The check on `value`
  // keeps a null, such as the end of a run that has not ended, from becoming a 1970 date.
  return JSON.parse(JSON.stringify(view), (name, value) =>
    /^(created|updated|archived|submitted|started|ended)At$/.test(name) && value ? new Date(value) : value,
  );
}

test("a conversation holds the thread's runs with their files, stages and costs, the newest first", async () => {
  const { sources, priced, artifacts, threads, runs, project, start, submit } = await fixture();
  const file = stagedFile("text/plain");
  const { thread, firstRun } = start({}, { attachments: [file], runSettings: { brevity: "terse" } });
  threads.setMode(thread.id, "planning");
  const task = { threadId: thread.id, parentRunId: firstRun.id, prompt: "Review", engineId: "codex:a", model: "a" };
  const review = () => runs.insertStage({ ...task, id: randomUUID(), botSlug: "code_reviewer", status: "running" }).id;
  // Two reviews of the same parent: the first has a stored note of its fix, the second has none.
  const [noted, unnoted] = [review(), review()];
  artifacts.upsert(noted, "code_review.fix", { runId: "noted" });
  artifacts.upsert(unnoted, "code_review.summary", "Two findings");
  artifacts.upsert(unnoted, "code_review.result", "No felt");
  // This kind is not in STAGE_ARTIFACT_KINDS, and the summary below belongs to a run without a
  // parent. Neither may appear in the view.
  artifacts.upsert(unnoted, "code_review.notes", "not shown");
  artifacts.upsert(firstRun.id, "code_review.summary", "not a stage's");
  // The fix runs take the ids derived from their reviews, which is how the loader can find a fix
  // that its review did not note.
  const fixes = [noted, unnoted].map((id) => submit(thread.id, { prompt: "Fix" }, reviewFixRunId(id)));
  const newest = submit(thread.id, { engineId: "codex:b" });

  const view = loadConversation(sources, thread.id);
  // Both sides pass through `withDates`, so a field that the schema drops or alters shows up as a
  // difference.
  expect(productConversationSchema.parse(withDates(view))).toEqual(withDates(view));
  expect(view.thread).toMatchObject({
    projectName: project.name,
    modeSetting: "planning",
    runSettings: { brevity: "terse" },
  });
  expect(view.runs.map(({ id }) => id)).toEqual([newest.id, fixes[1]!.id, fixes[0]!.id, unnoted, noted, firstRun.id]);
  expect(view.runs[0]).toMatchObject({ ...costs, usage });
  // A run that the stubs leave out gets null, not zero.
  expect(view.runs[1]).toMatchObject({ cost: null, usage: null });
  expect(view.runs[5]).toMatchObject({
    attachments: [{ id: file.id, filename: "file", mediaType: "text/plain", byteSize: 1 }],
  });
  // The entries follow the run order above, so index 3 is the unnoted review. Its fix entry is
  // built from the derived run and takes that run's submission time twice, as `queuedAt` and
  // `updatedAt`. The noted review at index 4 keeps its stored "noted" payload, although a run with
  // its derived id exists too.
  expect(view.runs.map(({ stageArtifacts }) => stageArtifacts)).toEqual([
    [],
    [],
    [],
    [
      { kind: "code_review.result", payload: "No felt", updatedAt: expect.any(String) },
      { kind: "code_review.summary", payload: "Two findings", updatedAt: expect.any(String) },
      {
        kind: "code_review.fix",
        payload: { runId: fixes[1]!.id, queuedAt: fixes[1]!.submittedAt },
        updatedAt: fixes[1]!.submittedAt,
      },
    ],
    [{ kind: "code_review.fix", payload: { runId: "noted" }, updatedAt: expect.any(String) }],
    [],
  ]);
  // The newest run is priced first. It was submitted with an engine but no model, so the model
  // falls through to null.
  expect(priced[0]).toEqual({ id: newest.id, engineId: "codex:b", model: null, status: "queued" });
});

test("a thread without a run has an empty conversation, and an unknown one none", async () => {
  const { sources, threads, project } = await fixture();
  const choices = { modelSelection: { kind: "auto" }, modeSetting: "auto" } as const;
  const { thread } = threads.createSandboxStarter({ threadId: randomUUID(), projectId: project.id, ...choices });
  // Pricing is replaced here because the fixture's stub would fail on a thread without runs.
  const view = loadConversation({ ...sources, pricing: { costsForRuns: () => new Map() } }, thread.id);
  expect(view).toMatchObject({ thread: { title: "", modeSetting: "auto" }, runs: [], queueBlock: null });
  expect(() => loadConversation(sources, randomUUID())).toThrow("Thread not found.");
});
