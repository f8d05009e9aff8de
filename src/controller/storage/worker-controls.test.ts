/*
 * Tests how controls for a lead run's workers are queued, handed to the engine and settled by
 * receipts. Each test starts from a running lead run in a temporary database, sends controls as
 * the person would and plays the engine by calling `exchange`. An empty exchange serves as a look
 * at what is still waiting, since it stores nothing.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import type { WorkerControlReceipt } from "#shared/worker-management/worker-controls.ts";
import { temporaryRuns } from "#test/runs.ts";
import { LocalWorkerControls, WorkerControlRefused } from "./worker-controls.ts";

async function leadRun(engineId = "codex:gpt") {
  const thread = await temporaryRuns();
  const run = thread.bring(thread.submit({ engineId }), "running");
  const controls = new LocalWorkerControls(thread.database);
  // Each call makes a new id unless `change` brings one, so repeating a control means passing the
  // same object again.
  const send = (change: object = {}, runId = run.id) => controls.enqueue(runId, { ...pause(), ...change });
  return { ...thread, run, controls, send };
}

const pause = () => ({ id: randomUUID(), workerId: "w1", action: "pause" });

/**
 * Worker and action match those of `pause()`; a receipt is stored only if both agree with the
 * control it names.
 */
const receiptFor = (id: string, change: Partial<WorkerControlReceipt> = {}): WorkerControlReceipt => ({
  id,
  workerId: "w1",
  action: "pause",
  status: "pause-requested",
  updatedAt: 1,
  ...change,
});

test("a control that is sent again gives its receipt, and its id serves no other control", async () => {
  const { database, run, controls, send, submit } = await leadRun();
  const control = pause();
  // Sending twice before the engine answers must leave one row, which the exchange below confirms.
  expect(send(control)).toEqual({ id: control.id, receipt: null });
  expect(send(control)).toEqual({ id: control.id, receipt: null });
  const kept = { ...control, authorId: `device:${database.installationId}`, createdAt: expect.any(Number) };
  expect(controls.exchange(run.id, [])).toEqual([kept]);

  const receipt = receiptFor(control.id);
  expect(controls.exchange(run.id, [receipt])).toEqual([]);
  expect(send(control)).toEqual({ id: control.id, receipt });
  for (const change of [{ workerId: "w2" }, { action: "resume" }, { message: "Wait" }]) {
    expect(() => send({ ...control, ...change })).toThrow("Control ID was already used for another request");
  }
  // The content is the same here, but the id belongs to the first run. Stored ids are looked up
  // before the run's status is checked, so this is refused for the id.
  expect(() => send(control, submit().id)).toThrow(WorkerControlRefused);
  expect(controls.list(run.id)).toEqual([{ control: kept, receipt }]);
});

test("only a running lead run on an engine with direct controls takes them", async () => {
  const { runs, run, controls, send, submit } = await leadRun();
  const worker = { id: randomUUID(), parentRunId: run.id, prompt: "Go", engineId: "codex:gpt", model: "gpt" };
  runs.insertWorker(worker);
  const closed = "This lead run is no longer accepting worker controls";
  // Refused for its parent; the next one because it was never brought to running.
  expect(() => send({}, worker.id)).toThrow(closed);
  expect(() => send({}, submit().id)).toThrow(closed);
  expect(() => send({}, randomUUID())).toThrow("Run not found");
  expect(() => controls.list(randomUUID())).toThrow("Run not found");
  expect(() => send({ action: "message" })).toThrow("A message is required");

  const local = await leadRun("local:llama");
  expect(() => local.send()).toThrow("This engine does not support direct worker controls");
});

test("an engine gets the oldest 64 controls until it has told what became of them", async () => {
  const { run, controls, send } = await leadRun();
  const ids = Array.from({ length: 70 }, () => send().id);
  const pending = () => controls.exchange(run.id, []).map(({ id }) => id);
  expect(pending()).toEqual(ids.slice(0, 64));

  const [first = "", ...others] = ids.slice(0, 64);
  // Right id, but the wrong worker or action: the update matches no row, so these are dropped
  // without an error.
  const wrong = [{ workerId: "w2" }, { action: "cancel" as const }].map((change) => receiptFor(first, change));
  // All receipts are parsed before any is written, so the malformed second one keeps the valid
  // first from being stored too.
  expect(() => controls.exchange(run.id, [receiptFor(first), {}])).toThrow();
  controls.exchange(run.id, wrong);
  expect(pending()).toEqual(ids.slice(0, 64));

  controls.exchange(
    run.id,
    [first, ...others].map((id) => receiptFor(id)),
  );
  // The first receipt stands, as a later one finds the column already filled.
  controls.exchange(run.id, [receiptFor(first, { status: "rejected" })]);
  // 70 sent less 64 acknowledged leaves the last 6.
  expect(pending()).toEqual(ids.slice(64));
  expect(controls.list(run.id)[0]?.receipt).toEqual(receiptFor(first));
});

test("when the run ends, its engine gets no more, and what it left open shows as rejected", async () => {
  const { sqlite, runs, run, controls, send } = await leadRun();
  const [told, missed] = [send().id, send().id];
  runs.transition(run.id, "done");
  // A late receipt is still stored, though an ended run is handed nothing more.
  expect(controls.exchange(run.id, [receiptFor(told)])).toEqual([]);
  const error = "The run ended before this control was acknowledged. It will not be sent to a replacement worker.";
  expect(controls.list(run.id).map(({ receipt }) => receipt)).toEqual([
    receiptFor(told),
    receiptFor(missed, { status: "rejected", error, updatedAt: expect.any(Number) }),
  ]);
  // `count` skips NULL, so 1 of the 2 rows has a receipt: the rejection is made up at each listing
  // and never written.
  expect(sqlite.prepare("SELECT count(receipt_json) AS stored FROM worker_controls").get()).toEqual({ stored: 1 });
});
