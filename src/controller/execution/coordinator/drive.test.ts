/*
 * Takes runs from the queue to their end on a temporary run side, with single services replaced to
 * make a set-up step fail, pause or report progress. Each test puts its runs and any changes to
 * the database in place first, then kicks the thread once and waits, since the work goes on in the
 * background. The checks read the outcome from the stored run, the set-up steps from the bus, and
 * what the engine was to get from the inputs that a replaced prepare collected.
 */
import { expect, test, vi } from "vitest";
import { decideRunMode } from "#lib/agent-runs/mode-resolution.ts";
import { scriptedModels } from "#test/run-side.ts";
import type { TemporaryRunSide } from "#test/temporary-run-side.ts";
import { asks, endOf, paused, temporaryRunSide, working, yes } from "#test/temporary-run-side.ts";
import type { CoordinatorOptions, PreparationInput } from "./services.ts";

/** What the person saw of a run's set-up. */
function stepsOf({ bus }: TemporaryRunSide, { id }: { id: string }) {
  // Gives one string per event, with the parts that are missing left out: a label, its status and
  // an error read "Opening the folder: error: The folder was moved."
  return bus.read(id).flatMap(({ event }) => {
    if (event.kind !== "setup.step") return [];
    const { label, status, note, error } = event.data;
    return [[label, status, note, error].filter((part) => part !== undefined).join(": ")];
  });
}

/**
 * The promise is made only when the service is called. One made while the tables below are built
 * would be rejected before anything handles it.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));

// A refusal inside a step shows up twice, as that step's error and as the end of the run. The
// budget is refused outside any step, so its list is empty and the person reads the reason from
// the end alone.
test.each<[string, Partial<CoordinatorOptions>, string[], ReturnType<typeof endOf>]>([
  [
    "its model is not ready",
    { gate: async () => ({ ok: false, message: "Sign in first." }) },
    ["Checking the model: error: Sign in first."],
    ["error", "Sign in first.", "LOCAL_PROVIDER_UNAVAILABLE"],
  ],
  [
    "its folder is gone",
    { directory: refuse("The folder was moved.") },
    ["Opening the folder: error: The folder was moved."],
    ["error", "The folder was moved.", "LOCAL_RUN_FAILED"],
  ],
  [
    "the budget is spent",
    { beforeStart: refuse("Your budget is spent.") },
    [],
    ["error", "Your budget is spent.", "LOCAL_RUN_FAILED"],
  ],
])("a run does not start when %s, and the person reads why", async (_, options, steps, end) => {
  const side = await temporaryRunSide(options);
  const run = side.startThread([{ done: "Never." }]);
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(end));
  expect(stepsOf(side, run)).toEqual(steps);
  // The stream must be complete, or a reader would go on waiting, and the missing receipt shows
  // that the engine never got the run.
  expect([side.bus.isComplete(run.id), side.engine.hasReceipt(run.id)]).toEqual([true, false]);
});

test.each<[string, Partial<CoordinatorOptions>]>([
  ["Docker is missing", { ensureImage: refuse("Install Docker.") }],
  [
    "its container does not start",
    {
      // The image has to succeed here, so that the set-up gets as far as the container, which then
      // refuses.
      ensureImage: async () => ({ built: false }),
      sandbox: { ensure: refuse("Install Docker."), resetProcesses: async () => {} },
    },
  ],
])("when %s, the person is led to the environment", async (_, options) => {
  const side = await temporaryRunSide({
    // The workspace is awaited before the image and the container, so it must succeed in both
    // cases for the intended refusal to be the one reported.
    workspace: async () => ({ id: "w", hostPath: "/copy", copied: false, source: "folder" }),
    ...options,
  });
  const run = side.startThread([{ done: "Never." }]);
  // Set before the kick, so that the run is prepared in a sandbox and reaches the replaced
  // services.
  side.database.sqlite.exec("UPDATE threads SET place = 'sandbox'");
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["error", "Install Docker.", "SANDBOX_PROVISION_FAILED"]));
});

test("a run that another engine got meanwhile is not started again", async () => {
  const side: TemporaryRunSide = await temporaryRunSide({
    engineEnvironment() {
      // The key appears in the middle of the set-up, after the run was taken from the queue and
      // before its engine starts. The start must notice this and end the run instead of sending it
      // out a second time.
      side.database.sqlite.exec("UPDATE runs SET engine_dispatch_key = 'taken'");
      return {};
    },
  });
  const run = side.startThread([{ done: "Never." }]);
  side.coordinator.kick(run.threadId);
  const changed = "This run changed before it could start.";
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["error", changed, "LOCAL_NOT_STARTED"]));
  expect(side.engine.hasReceipt(run.id)).toBe(false);
});

test("an engine is told where to work, and after a question how the talk went on", async () => {
  const inputs: PreparationInput[] = [];
  const side = await temporaryRunSide({
    priorRuns: async () => ({ prior: ["earlier"] }),
    async prepare(input) {
      inputs.push(input);
      // The first call has no resume and gets a script that pauses on question q. The call after
      // the answer has one and gets the script that ends the run, so the empty script given to
      // startThread is not used.
      const steps = input.resume ? [{ done: "Thanks." }] : [working, { pause: "q" }];
      return { payload: { engineId: "api:scripted", steps }, model: "scripted", mode: "asking", workers: [] };
    },
  });
  const run = side.startThread([]);
  side.runs.rememberShellEnv(run.id, { PATH: "/bin" });
  side.coordinator.kick(run.threadId);
  // An answer is refused unless the run waits for one, so the pause has to be there first.
  await paused(side, run);
  await side.coordinator.answer(run.id, yes);
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["done", null, "Thanks."]));

  const { folder } = side;
  const target = {
    place: "directory",
    path: folder,
    cwd: folder,
    shellAccess: "workspace",
    shellEnv: { PATH: "/bin" },
  };
  // The second call must get the same target as the first, remembered shell environment included,
  // so that the work goes on in the same place after the answer.
  expect(inputs).toMatchObject([{ runId: run.id, prior: ["earlier"], target }, { target }]);
  const call = { toolCallId: "q", toolName: "AskUser" };
  // A first start has nothing to resume. After the answer, the messages hold the question as a
  // tool call and "Yes" as its result, paired by the id q, while toolResult carries the id call-q.
  expect([inputs[0]!.resume, inputs[1]!.resume]).toEqual([
    undefined,
    {
      messages: [
        { role: "assistant", content: [{ type: "tool-call", ...call, input: {} }] },
        { role: "tool", content: [{ type: "tool-result", ...call, output: { type: "text", value: "Yes" } }] },
      ],
      toolResult: { toolCallId: "call-q", toolName: "AskUser", answer: "Yes" },
    },
  ]);
  // The generation is 2 because the run went to an engine twice, before and after the question.
  // The mode is the one that prepare returned.
  expect(side.runs.get(run.id)).toMatchObject({ engineGeneration: 2, mode: "asking", modeSource: "classifier" });
});

test("a prompt is worked on as was chosen for it, though the thread is set otherwise by then", async () => {
  const inputs: PreparationInput[] = [];
  const side = await temporaryRunSide({
    async prepare(input, sandbox) {
      inputs.push(input);
      // Hands the given mode back as the result, so that the mode stored with the run is the one
      // it was started with.
      return { ...(await scriptedModels.prepare(input, sandbox)), mode: input.mode ?? "" };
    },
    classification: { prompt() {}, respond() {}, decideRunMode },
  });
  const { sqlite } = side.database;
  const choose = (mode: string, brevity: string) =>
    sqlite.prepare("UPDATE threads SET mode_setting = ?, run_settings_json = ?").run(mode, JSON.stringify({ brevity }));
  const { threadId, ...setUp } = side.startThread([{ done: "Ready." }]);
  choose("asking", "terse");
  const question = side.submit(threadId, ...asks);
  choose("planning", "standard");
  const ofEarlierVersion = side.submit(threadId, [{ done: "Planned." }]);
  // Removes what was recorded for this prompt at its submission, here and in the next statement.
  // With no choice of its own left, it has to follow the thread's settings at the time it starts.
  sqlite.prepare("DELETE FROM run_artifacts WHERE run_id = ?").run(ofEarlierVersion.id);
  sqlite.prepare("UPDATE runs SET mode = NULL, mode_source = NULL WHERE id = ?").run(ofEarlierVersion.id);
  choose("implementing", "detailed");

  // Kicked only now, with all three runs queued and the thread changed for the last time.
  // Otherwise the first could start before the settings differ.
  side.coordinator.kick(threadId);
  await paused(side, question);
  await side.coordinator.answer(question.id, yes);
  await vi.waitFor(() => expect(endOf(side, ofEarlierVersion)).toEqual(["done", null, "Planned."]));
  // The question keeps "asking" and "terse" on both of its starts, although the thread says
  // "implementing" by then. The last prompt was submitted under "planning" but has lost that
  // record, so it gets "implementing" and "detailed".
  expect(
    inputs.map(({ runId, mode, modeSource, runSettings }) => [runId, mode, modeSource, runSettings?.brevity]),
  ).toEqual([
    [setUp.id, "implementing", "classifier", undefined],
    [question.id, "asking", "user_picked", "terse"],
    [question.id, "asking", "user_picked", "terse"],
    [ofEarlierVersion.id, "implementing", "user_picked", "detailed"],
  ]);
});

test("what a sandbox needs is shown while it is made ready, and what is there already is not", async () => {
  const tick = () => new Promise((resolve) => setImmediate(resolve));
  // Makes each service act as if all were missing for the first run and there already for the
  // second. The apps step, the last one to use it, turns it off.
  let isFresh = true;
  const side = await temporaryRunSide({
    async workspace(_threadId, { onCopy }) {
      if (isFresh) onCopy("folder");
      return {
        id: "w",
        hostPath: side.folder,
        copied: isFresh,
        source: "folder",
        leftBehind: isFresh ? "libs/one" : null,
      };
    },
    async ensureImage(onProgress) {
      for (const progress of isFresh ? ["Pulling", "Pulling", "Unpacking"] : []) {
        onProgress(progress);
        // Spreads the progress over turns of the event loop. Without it all three notes would
        // arrive before the image step begins, and only "Unpacking" would be seen.
        await tick();
      }
      return { built: isFresh };
    },
    toolchain: async () => (isFresh ? "failed" : "ready"),
    sandbox: {
      async ensure(_workspace, { onWork }) {
        // No onWork call and the action "found" together keep this step out of the second run's
        // list.
        if (!isFresh) return { container: "c", endpoint: "unix:///d", action: "found" };
        onWork("created", { tier: "L1" });
        return { container: "c", endpoint: "unix:///d", action: "created", tier: "L1" };
      },
      resetProcesses: async () => {},
    },
    apps: {
      toolsForRun: async () => (isFresh ? { state: "failed", reason: "No network." } : { state: "current", tools: [] }),
      async servicesForRun({ onWork }) {
        if (!isFresh) return null;
        onWork();
        return { started: ["db"], failed: [{ name: "queue", reason: "No memory." }] };
      },
      async forRun({ onWork }) {
        if (isFresh) onWork({ setup: true });
        const launched = isFresh ? [{ name: "web", status: "exited" as const, exitCode: 1 }] : [];
        // The next run begins at once when this one is over.
        isFresh = false;
        const nothing = { path: "apps.yml", logsDir: "", idle: [], portsPending: false, apps: [], services: [] };
        return { ...nothing, launched };
      },
    },
  });
  const run = side.startThread([{ done: "1" }]);
  const next = side.submit(run.threadId, [{ done: "2" }]);
  side.database.sqlite.exec("UPDATE threads SET place = 'sandbox'");
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(side.runs.get(run.id).status).toBe("done"));
  await vi.waitFor(() => expect(side.runs.get(next.id).status).toBe("done"));
  // The repeated "Pulling" gives one line. The toolchain and the tools have no "running" line,
  // since they fail without announcing any work first, and the steps after them still take place.
  expect(stepsOf(side, run)).toEqual([
    "Preparing local folder: running",
    "Preparing local folder: done: Not in the thread’s copy: libs/one",
    "Preparing the base image: running: Pulling",
    "Preparing the base image: running: Unpacking",
    "Preparing the base image: done",
    expect.stringMatching(/^Building the project’s toolchain image: error: The toolchain image could not be built, /),
    "Forking container (L1): running",
    "Forking container (L1): done",
    "Installing the project’s tools: error: No network.",
    "Starting services: running",
    "Starting services: error: db: service queue failed to start: No memory.",
    "Running setup + starting apps: running",
    "Running setup + starting apps: error: web exited with code 1.",
  ]);
  // None of the steps had anything to show this time, so a single line about the reuse stands for
  // all of them.
  expect(stepsOf(side, next)).toEqual(["Reusing sandbox: running", "Reusing sandbox: done"]);
});
