/*
 * Checks where relayed events end up when a run has workers. The events go through
 * recordRelayedUsage into a real ledger, with WorkerRuns beside it to open and end the workers'
 * runs. The tests then compare the tokens, states and artifacts of the lead's run and of the
 * worker's run, and what was logged.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { busyThread } from "#test/runs.ts";
import { Usage } from "../../pricing/usage.ts";
import { RunArtifacts } from "../../storage/run-artifacts.ts";
import { recordAdvisorLifecycle, recordRelayedUsage } from "./relayed-usage.ts";
import { WorkerRuns } from "./worker-runs.ts";

async function leadRun() {
  const { database, runs, working } = await busyThread();
  const usage = new Usage(database);
  const artifacts = new RunArtifacts(database);
  const logged: string[] = [];
  const log = (message: string) => logged.push(message);
  const workers = new WorkerRuns({ runs, usage, artifacts, agentsOnApiKey: () => [], installationId: "here", log });
  // The writeId is made from the payload, so sending an equal payload again counts as a replay.
  const relay = (kind: string, payload: object, runId = working.id) =>
    recordRelayedUsage(usage, runId, { kind, writeId: JSON.stringify(payload), payload }, workers);
  const tokensOf = (runId: string) => usage.totalsForRuns([runId]).get(runId)?.inputTokens;
  return { runs, usage, artifacts, relay, workers, tokensOf, logged, leadId: working.id };
}

const started = { workerId: "w1", state: "started", prompt: "Build it", engineId: "codex:gpt-9", model: "gpt-9" };
const call = (workerId: string, inputTokens: number) => {
  return { callId: workerId, role: "subagent", workerId, tokens: { inputTokens } };
};

test("a worker has a run of its own, with its usage and its report", async () => {
  const { runs, relay, workers, tokensOf, artifacts, leadId } = await leadRun();
  expect(relay("workerLifecycle", started)).toBe("stored");
  // The lifecycle is handled before the ledger answers, so the repeated start also reaches
  // insertWorker and must do no harm there.
  expect(relay("workerLifecycle", started)).toBe("replay");
  const child = workers.childOf(leadId, "w1")!;
  // The id follows from the parent and the worker alone. Its third group starts with a fixed 8 in
  // place of the digest's digit at index 12, which is why the slice goes on at 13.
  const digest = createHash("sha256").update(`${leadId}\nimplementer:w1`).digest("hex");
  expect(child.slice(0, 18)).toBe(`${digest.slice(0, 8)}-${digest.slice(8, 12)}-8${digest.slice(13, 16)}`);
  expect(runs.get(child)).toMatchObject({ status: "running", parentRunId: leadId, intent: { prompt: "Build it" } });

  relay("modelCall", call("w1", 7));
  // No run belongs to "explorer", so its call stays on the lead's run with the role of a subagent,
  // and the totals leave it out. The call of w1 loses that role on its own run and counts.
  relay("modelCall", call("explorer", 5));
  expect([tokensOf(child), tokensOf(leadId)]).toEqual([7, undefined]);

  const report = { workerId: "w1", outcome: "merged", elapsedMs: 5, mergedFiles: ["a.ts"], more: true };
  // With two reports in one message the last one is stored, and its unknown field "more" is kept.
  const message = `<worker-report>{}</worker-report> Done. <worker-report>${JSON.stringify(report)}</worker-report>`;
  relay("workerLifecycle", { workerId: "w1", state: "done", finalMessage: message });
  // The run has ended by now, so this second end changes neither its status nor its error.
  relay("workerLifecycle", { workerId: "w1", state: "error", errorMessage: "Too late" });
  expect(runs.get(child)).toMatchObject({ status: "done", errorMessage: null });
  expect(artifacts.forRuns([child], ["implementer.result"]).get(child)).toMatchObject([{ payload: report }]);
});

test("what fits no run stays on the run that relays it", async () => {
  const { relay, workers, tokensOf, logged, leadId } = await leadRun();
  relay("workerLifecycle", started);
  const child = workers.childOf(leadId, "w1")!;
  // A worker's run cannot have workers itself: insertWorker refuses, and w2 gets no run.
  relay("workerLifecycle", { ...started, workerId: "w2" }, child);
  // Without a role the call counts in the totals of the run that relays it, here the 3 tokens on
  // the run of w1.
  relay("modelCall", { ...call("w2", 3), role: undefined }, child);
  expect(tokensOf(child)).toBe(3);
  relay("workerLifecycle", { workerId: "w3", state: "done" });
  expect(logged).toEqual([expect.stringContaining("its usage stays"), expect.stringContaining("never started")]);
  expect(relay("surprise", {})).toBe("invalid");
});

test("each state of the advisor is recorded", async () => {
  const { usage, leadId } = await leadRun();
  const recorded: unknown[] = [];
  // The hook sees each write to the ledger, so the payload can be checked without reading the
  // database.
  usage.onRecorded = (_, write) => recorded.push(write.payload);
  recordAdvisorLifecycle(usage, leadId, { state: "skipped", reason: "model-not-ready" });
  const payload = { state: "skipped", reason: "model-not-ready", ts: expect.any(Number) };
  expect(recorded).toEqual([{ kind: "advisorLifecycle", payload }]);
});
