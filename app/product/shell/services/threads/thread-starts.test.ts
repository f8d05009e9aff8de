/*
 * Runs createThreadStarts against a scripted bridge, which answers operations by name and keeps
 * the requests it received. The tests look at both sides: the result a caller gets, and what was
 * sent to get it. The engine id in a request also shows whether a model was held from an earlier
 * attempt or resolved anew.
 */
import { expect, test, vi } from "vitest";
import type { ManualModelSelection } from "#shared/product/model-selection.ts";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { createThreadStarts, type PendingStart, type StartRequest } from "./thread-starts.ts";

const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const runId = "3f2504e0-4f89-41d3-9a0c-0305e82c3302";
const projectId = "3f2504e0-4f89-41d3-9a0c-0305e82c3303";
const picture = { filename: "a.png", mediaType: "image/png", byteSize: 1, url: "data:image/png;base64,AA==" };

const request: StartRequest = {
  threadId,
  projectId,
  prompt: { text: "Go" },
  modelSelection: { kind: "auto" },
  modeSetting: "planning",
};

function open(answers: ScriptedAnswers, pending: PendingStart | null = null) {
  const bridge = scriptedBridge(answers);
  // Each resolution takes the next model, so "codex:two" in a request means that the resolver ran
  // a second time. After both are used it answers null.
  const models = ["codex:one", "codex:two"];
  const resolveSelection = vi.fn(async (): Promise<ManualModelSelection | null> => {
    const engineId = models.shift();
    return engineId ? { kind: "model", engineId, reasoningLevel: "high" } : null;
  });
  return { bridge, resolveSelection, ...createThreadStarts({ bridge, resolveSelection, pendingStart: () => pending }) };
}

test("a start sends what the composer and the new-thread page chose, and nothing that was left open", async () => {
  const started = { "threads.start": () => ({ threadId, runId, replay: false }) };
  const plain = open(started);
  expect(await plain.start(request)).toEqual({ ok: true, threadId, runId });
  // Strict equality also fails on keys that are present but undefined, which proves that open
  // choices are left out altogether.
  expect(plain.bridge.requests("threads.start")).toStrictEqual([
    {
      threadId,
      projectId,
      intent: { prompt: "Go", engineId: "codex:one", mode: "planning", reasoningLevel: "high" },
    },
  ]);

  const pending = { baseBranch: "main", folderSource: "origin" } as const;
  const full = open(started, { ...pending, deliverySettings: { autoCommit: false, prAutoCreate: false } });
  // A null for runSettings is a choice and must be sent; undefined would be left out.
  await full.start({ ...request, prompt: { text: "Go", attachments: [picture] }, runSettings: null });
  expect(full.bridge.requests("threads.start")[0]).toMatchObject({
    ...pending,
    attachments: [picture],
    deliverySettings: { autoCommit: false },
    runSettings: null,
  });
});

test("without a folder nothing is called", async () => {
  const { start, bridge, resolveSelection } = open({});
  const error = { kind: "rejected", message: "Choose a folder to work in first." };
  expect(await start({ ...request, projectId: null })).toEqual({ ok: false, error });
  expect(bridge.calls).toEqual([]);
  // The missing folder is noticed before a model is resolved, so no resolution is spent on a start
  // that cannot happen.
  expect(resolveSelection).not.toHaveBeenCalled();
});

test("a start that may have been received is asked for again with the same model, a refused one anew", async () => {
  // One outcome for each attempt. After the first, code "failed", the model is held, so the second
  // attempt sends "codex:one" again. That one is refused, which releases the model, and the third
  // sends "codex:two". Its replay flag becomes "reconciled" in the result.
  const outcomes = [
    () => fail("failed", "The local controller stopped.", "unknown"),
    () => fail("rejected", "Project not found.", "rejected"),
    () => ({ threadId, runId, replay: true }),
  ];
  const { start, bridge } = open({ "threads.start": () => outcomes.shift()!() });
  expect(await start(request)).toMatchObject({ ok: false, error: { kind: "network" } });
  expect(await start(request)).toMatchObject({ error: { kind: "rejected", message: "Project not found." } });
  expect(await start(request)).toEqual({ ok: true, threadId, runId, reconciled: true });
  const models = bridge.requests("threads.start").map(({ intent }) => intent.engineId);
  expect(models).toEqual(["codex:one", "codex:one", "codex:two"]);
});

test("an earlier start is found, missing, or not known", async () => {
  // The last answer has the code "rejected", which start() would report as a refusal. Here it
  // becomes "network", because a failed lookup does not tell whether the thread exists.
  const answers = [() => ({ threadId, runId }), () => null, () => fail("rejected", "The local controller stopped.")];
  const { findStart } = open({ "threads.findStart": () => answers.shift()!() });
  expect(await findStart(threadId)).toEqual({ ok: true, threadId, runId, reconciled: true });
  const missing = { kind: "not-found", message: "This thread was not started." };
  expect(await findStart(threadId)).toEqual({ ok: false, error: missing });
  expect(await findStart(threadId)).toMatchObject({ error: { kind: "network", cause: expect.any(Error) } });
});
