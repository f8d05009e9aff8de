/*
 * Checks how a thread's workers are built, told and controlled, mostly without a browser or a
 * page. Events from the fixtures are projected into a transcript state, workers are built from
 * that, and the texts, the transcript and the dock are read from the result. Sending controls is
 * tried with a mocked service inside an effect scope. Fake timers hold for every test, also for
 * those above the hooks that set them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSSRApp, effectScope, ref, shallowRef } from "vue";
import { renderToString } from "vue/server-renderer";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { WorkerSnapshot } from "#shared/worker-management/worker-snapshot.ts";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { call, ended, task, worker, workersOf } from "../transcript/workers/fixtures/worker-events.ts";
import { buildThreadWorkers } from "../transcript/workers/thread-workers.ts";
import { controlReceiptText, useWorkerControls } from "./worker-controls.ts";
import { summarizeWorkers, workerMetaItems, workerPlacementLabel } from "./worker-texts.ts";
import { untoldReport, workerTranscriptItems } from "./worker-transcript.ts";
import { provideWorkersDock, type WorkersDock } from "./workers-dock.ts";

// The worker "w" names the call "t" as its parent, so both are one entry: the id comes from the
// worker and `callId` from the task. Call "2" stands first among the events but carries 20 against
// 10, and so is expected last.
test("a worker is listed once, with the calls that it made in their order", () => {
  const events = [
    task("t", { description: "Look", prompt: "Look at the carts" }),
    worker("w", { parentCallId: "t", description: "Look at the carts", model: "small" }),
    call("2", "t", 20),
    call("1", "w", 10),
  ];
  const [found, ...others] = workersOf(events);
  expect(others).toEqual([]);
  expect(found).toMatchObject({
    id: "w",
    callId: "t",
    description: "Look at the carts",
    managed: true,
    canPause: true,
  });
  expect(found!.calls.map(({ call: { id } }) => id)).toEqual(["1", "2"]);
  expect(workerTranscriptItems(found!).map(({ key }) => key)).toEqual(["tool:1", "tool:2"]);
});

// What is cut off must end at a blank line or at the end of the report. "All found. Nearly."
// merely starts with the same words and therefore stays whole. In the last case the note for the
// lead is removed first, which leaves nothing new.
test.each([
  ["All found.", ""],
  ["All found.\n\n[Applied to the workspace: a.ts]", "[Applied to the workspace: a.ts]"],
  ["All found. Nearly.", "All found. Nearly."],
  ["All found.\n\n[Everything that the sub-agent's tools gave is in /tmp/a.txt. Search there.]", ""],
])("of the report %j, what the worker did not say last is %j", (report, rest) => {
  expect(untoldReport([{ key: "a", kind: "text", text: "All found.\n" }], report)).toBe(rest);
});

test("a worker that pauses does nothing, and one in the background worked until its run ended", () => {
  const events = [task("t"), ended("t", "bg-1"), call("read", "t", 1)];
  const options = { runId: "run", runEnded: false, activityOf: () => "Reading" };
  // Each phase is projected from the same events, so only the phase can make the activity
  // disappear.
  const activityOf = (phase: WorkerSnapshot["phase"]) =>
    buildThreadWorkers(project([...events, worker("t", { phase })]), options)[0]!.activity;
  expect([activityOf("working"), activityOf("paused")]).toEqual(["Reading", null]);

  const state = project([...events, worker("t", { background: true, startedAt: 1_000 })]);
  // The worker has no end of its own, so it gets that of the run: 16 000 - 1 000 is 15s. With
  // `now` at 0, a time that still ran on would come out negative.
  const [stopped] = buildThreadWorkers(state, { runId: "run", runEnded: true, runEndedAt: 16_000 });
  expect(workerMetaItems(stopped!, { now: 0 }).map(({ text }) => text)).toEqual(["sub-agent", "background", "15s"]);
});

// Working and finishing both count as running. Paused stands before failed in the order of weight,
// hence "attention" and not "danger".
test("workers are summed up in the tone of what matters most", () => {
  const phases = (...all: WorkerSnapshot["phase"][]) => all.map((phase) => ({ phase }));
  expect(summarizeWorkers(phases("working", "finishing", "paused", "error"))).toMatchObject({
    detail: "2 running · 1 paused · 1 failed",
    tone: "attention",
    total: 4,
  });
  expect(summarizeWorkers(phases("cancelled")).tone).toBe("neutral");
});

// The first worker has not ended, so its isolation speaks; the second is done, so its integration
// does.
test("a worker says where it writes, and what became of it", () => {
  const [queued] = workersOf([task("t"), worker("t", { phase: "queued", isolation: "in-place" })]);
  expect(workerPlacementLabel(queued!)?.text).toBe("waiting for the writer ahead");
  const integration: WorkerSnapshot["integration"] = { outcome: "conflict", files: ["a"], fileCount: 1 };
  const [done] = workersOf([task("t"), worker("t", { phase: "done", integration, startedAt: 0, endedAt: 61_000 })]);
  expect(workerPlacementLabel(done!)).toEqual({ text: "conflict in 1 file", tone: "warn" });
  expect(workerMetaItems(done!, { now: 0 }).map(({ text }) => text)).toEqual(["sub-agent", "1m 01s"]);
});

test("the newest run that sent any stands above the composer, but a side question hides none that work", async () => {
  // A task that was refused: its run is the newest, but no worker comes of it, so the dock has to
  // pass over it.
  const refused = [task("t", { workstreams: [{ description: "Carts" }] }), ended("t", null, false)];
  const [earlier, working] = [
    [task("t"), ended("t")],
    [task("t"), worker("t"), call("read", "t", 1)],
  ];
  const dockOf = async (main: TarnEvent[], status: "done" | "streaming") => {
    // Newest first, as the dock expects; the side question therefore stands before the main run.
    const runs = [
      conversationRun({ id: "refused" }),
      conversationRun({ id: "aside", botSlug: "contextual-ask", status: "streaming" }),
      conversationRun({ id: "main", status }),
    ];
    const states = new Map([
      ["refused", project(refused)],
      ["aside", project(working)],
      ["main", project(main)],
    ]);
    // The side question is left out although it streams, since the set holds only runs that work
    // for the thread itself.
    const streamingRunIds = ref(new Set(status === "streaming" ? ["main"] : []));
    let dock: WorkersDock;
    // `provide` works only during a component's setup, so the dock is made in an app that renders
    // nothing and is handed out through `dock`.
    const setup = () => {
      dock = provideWorkersDock({ runs: ref(runs), streamingRunIds, stateFor: (id) => states.get(id) });
      return () => null;
    };
    await renderToString(createSSRApp({ setup }));
    return dock!.latest.value!;
  };
  // Nothing works for the thread, so all runs are searched in order: "refused" has no workers and
  // "aside" is next.
  const { runId, workers } = await dockOf(earlier, "done");
  expect([runId, workers[0]]).toMatchObject([
    "aside",
    { phase: "working", canCancel: true, activity: "Reading a file" },
  ]);
  // Now "main" is at work and is looked at before all others, although "aside" is newer and has a
  // worker too.
  expect(await dockOf(working, "streaming")).toMatchObject({ runId: "main" });
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a control that was not sent can be sent again under its id, and the run's own receipt holds", async () => {
  const control = { id: crypto.randomUUID(), workerId: "w", action: "pause" } as const;
  // Fails once, then succeeds without a receipt, which is the state "saved" and not yet
  // "received".
  const send = vi.fn().mockRejectedValueOnce(new Error("Away.")).mockResolvedValue({ receipt: null });
  const list = vi.fn(async () => []);
  const receipts = shallowRef(new Map());
  const active = ref(true);
  // The watcher and the clean-up of the controls belong to this scope, so stopping it stands for
  // leaving the page.
  const scope = effectScope();
  const controls = scope.run(() =>
    useWorkerControls({ service: { send, list }, active, runId: ref("run"), receipts, onArrived() {} }),
  )!;
  const text = () => controlReceiptText(controls.entries.value[0]!);
  await controls.send(control);
  expect(text()).toBe("Send failed — retry uses the same request");
  // The entry is stored under the control's id, so the second attempt replaces the failed one and
  // the list keeps its length of 1.
  await controls.send(control);
  expect([text(), controls.entries.value.length]).toEqual(["Saved — waiting for worker receipt", 1]);
  const paused = { control, receipt: { ...control, status: "pause-requested", updatedAt: 1 } } as const;
  expect((["pausing", "paused", "done"] as const).map((phase) => controlReceiptText(paused, undefined, phase))).toEqual(
    ["Pause requested — waiting for step boundary", "Paused", "No longer paused"],
  );
  // A receipt from the run's events goes before the entry's own, which is still null here.
  receipts.value = new Map([[control.id, { ...control, status: "resumed", updatedAt: 1 }]]);
  expect(text()).toBe("Resume delivered");

  // The list is asked for at once, then after 1 500 and 3 000 ms, which makes three calls by 3
  // 100. The async form also lets promises settle in between; the next timer is set only after an
  // answer.
  await vi.advanceTimersByTimeAsync(3_100);
  expect(list).toHaveBeenCalledTimes(3);
  scope.stop();
  // A timer left over here would mean that polling goes on after the scope has ended.
  expect(vi.getTimerCount()).toBe(0);
});
