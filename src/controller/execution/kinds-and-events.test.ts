/*
 * Submits runs of seven kinds to a real controller with a scripted engine, then checks what
 * becomes of them when something intervenes: a quit or crash, a signed-out model, a thread set to
 * answer only, a deletion or a repeat. The table of kinds holds a way to submit and the expected
 * outcome for each, and the parametrised tests read their assertions from it. The application
 * helper owns the data folder, the current controller and its execution, and replaces the latter
 * two on a restart. Tests therefore read them through the application object after a restart, and
 * poll until a run has the state they expect.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { RunKind } from "#shared/product/run-rules.ts";
import { SCRIPTED_ENGINE } from "#test/conversation.ts";
import { endEnginesOf } from "#test/left-engines.ts";
import { addProject } from "#test/projects.ts";
import type { Script } from "#test/run-side.ts";
import { scriptedModels } from "#test/run-side.ts";
import { task } from "#test/runs.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { worksOn } from "#test/temporary-run-side.ts";
import { HeldByMode } from "../facade/automation-runs.ts";
import { Controller } from "../facade/controller.ts";
import type { Run } from "../storage/runs/run.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../storage/runs/run-kinds.ts";
import { goalOperations } from "./goal-operations.ts";
import { startExecution } from "./start.ts";

/** The application without windows, which can be quit and started anew, and a thread in it that has done its first work. */
async function application() {
  // Stays the same across restarts, so a newly opened controller finds the runs and goals that the
  // last one stored.
  const dataDir = join(await temporaryFolder(), "controller");
  // Tests flip this flag while the application runs; the gate below reads it at each call, so no
  // restart is needed for a change to count.
  const model = { isReady: true };
  const open = async () => {
    const controller = await Controller.open(dataDir);
    // Registered per opened controller, so one that a restart has already closed gets a second
    // close when the test finishes.
    onTestFinished(() => void controller.close());
    return controller;
  };
  // Reads the current controller when called, so it may run only after `now` has its value, and
  // again after each new controller.
  const start = () =>
    startExecution(now.controller, {
      log() {},
      env: { TARN_DOCKER_BIN: "/nowhere" },
      engineDir: SCRIPTED_ENGINE.TARN_LOCAL_ENGINE_DIR,
      repoRoot: null,
      capturePlaywrightDir: null,
      models: {
        ...scriptedModels,
        // Replaces just the gate of the scripted models. Signed out, it refuses whatever engine is
        // asked for.
        gate: async (engineId) =>
          model.isReady ? scriptedModels.gate(engineId) : { ok: false, message: "Signed out." },
      },
    });
  // An object rather than a variable for the controller, so that `start` and the getters see the
  // replacement.
  const now = { controller: await open() };
  const { id: projectId } = await addProject(now.controller.database, await temporaryFolder());
  let execution = start();
  const begun = await now.controller.startThread({
    threadId: randomUUID(),
    projectId,
    place: "directory",
    intent: { prompt: JSON.stringify([[{ done: "Begun." }]]) },
  });
  // Waiting for this run leaves the thread idle and with one finished run, which the kinds below
  // use as thread, parent or reviewed run.
  const first = begun.firstRun;
  await vi.waitFor(() => expect(now.controller.runs.get(first.id).status).toBe("done"));
  return {
    model,
    first,
    // Getters, since a plain property would keep the controller from before a restart.
    // Destructuring has that same effect: what it takes out is the controller of that moment.
    get controller() {
      return now.controller;
    },
    get execution() {
      return execution;
    },
    // Closes before it opens, so two controllers do not hold the same data folder at once.
    async restart() {
      await now.controller.close();
      now.controller = await open();
      execution = start();
    },
    /** The engines die with it. */
    async crash() {
      // The mode has to be set before the close. The engines are then ended between the close and
      // the next open, so the new controller meets runs whose engines are gone, and the tests
      // expect "lost" as their end cause instead of "quit".
      execution.closeMode = "update";
      await now.controller.close();
      endEnginesOf(dataDir);
      now.controller = await open();
      execution = start();
    },
  };
}
type Application = Awaited<ReturnType<typeof application>>;

/**
 * Gives the id of the submitted run. Some kinds submit synchronously, so callers await the result
 * in either case.
 */
type Submit = (application: Application, prompt: string) => Promise<string> | string;
type Expected = {
  submit: Submit;
  /** What becomes of one that was at work when the application was quit or died, and of one that waited. */
  quit: [atWork: "ends" | "again", waiting: "ends" | "begins"];
  /** Its model is signed out. */
  notReady: "ends" | "waits";
  /** It begins by itself in a thread that the person has set to answer only. */
  asking: "stays away" | "begins";
  /** The person deletes it while it waits. */
  deleted: "gone" | "cancelled";
};

/**
 * Partial, because not every kind of run needs a row here; that is why lookups by name below end
 * in an assertion that the row exists.
 */
const kinds: Partial<Record<RunKind, Expected>> = {
  prompt: {
    async submit({ controller, first }, prompt) {
      const runId = randomUUID();
      await controller.submitRun({ runId, threadId: first.threadId, intent: { prompt } });
      return runId;
    },
    quit: ["ends", "ends"],
    notReady: "ends",
    asking: "begins",
    deleted: "gone",
  },
  "goal-turn": {
    submit({ controller, first }, prompt) {
      const { threadId } = first;
      // A second submission in the same test reuses the live goal, and its parent is the newest
      // run by then. With one turn at work, the waiting turn thus follows that turn and not the
      // thread's first run.
      const goal =
        controller.goals.live(threadId) ?? controller.goals.create({ threadId, objective: "Hats", criteria: [] });
      const parentRunId = controller.runs.listForThread(threadId).at(-1)!.id;
      return controller.submitGoalContinuation({ parentRunId, threadId, goalId: goal.id, prompt })!;
    },
    quit: ["again", "begins"],
    notReady: "waits",
    asking: "stays away",
    deleted: "cancelled",
  },
  "review-fix": {
    // Both submissions of a test name the same reviewed run, the thread's first, while their own
    // ids differ.
    submit: ({ controller, first }, prompt) =>
      controller.submitReviewFix({
        runId: randomUUID(),
        reviewedRunId: first.id,
        engineId: undefined,
        prompt,
        unasked: true,
      }).id,
    quit: ["ends", "begins"],
    notReady: "waits",
    asking: "stays away",
    deleted: "cancelled",
  },
  delivery: {
    submit({ controller, first }, prompt) {
      const runId = randomUUID();
      controller.submitDeliveryRun({ runId, threadId: first.threadId, prompt });
      return runId;
    },
    quit: ["ends", "begins"],
    notReady: "ends",
    asking: "begins",
    deleted: "cancelled",
  },
  wakeup: {
    // The claim succeeds each time here, and the result is asserted to be a run's id.
    submit: ({ controller, first }, prompt) =>
      controller.submitWakeupRun({ runId: randomUUID(), threadId: first.threadId, prompt, claim: () => true })!,
    quit: ["again", "begins"],
    notReady: "waits",
    asking: "begins",
    deleted: "cancelled",
  },
  "github-answer": {
    // The id comes from the controller here, where the prompt, delivery and page revision choose
    // it themselves.
    submit: ({ controller, first }, prompt) =>
      controller.submitGithubFollowUp({ threadId: first.threadId, prompt, githubContext: { trigger: "ci_failure" } }),
    quit: ["again", "begins"],
    notReady: "waits",
    asking: "begins",
    deleted: "cancelled",
  },
  "page-revision": {
    submit({ controller, first }, prompt) {
      const runId = randomUUID();
      controller.submitArtifactRevision({ runId, threadId: first.threadId, prompt });
      return runId;
    },
    quit: ["ends", "begins"],
    notReady: "ends",
    asking: "begins",
    deleted: "cancelled",
  },
};
/**
 * Object.entries widens the keys to strings; the cast brings the kinds back for the test tables.
 */
const rows = Object.entries(kinds) as [RunKind, Expected][];
/**
 * Prompts are scripts in JSON that the scripted engine plays. This one finishes at once, whereas
 * `worksOn` keeps its run at work until something ends it.
 */
const done: Script = [[{ done: "Done." }]];

/** What the person asks beside the work holds nothing up. */
function sideQuestion({ controller: { runs }, first: { threadId } }: Application): void {
  // Goes through "running" to "done" without an engine. It becomes the thread's newest run, so
  // recovery has to look past it to the work that was cut off or waits.
  const { id } = runs.insertAside({ ...task, id: randomUUID(), threadId, botSlug: CONTEXTUAL_ASK_BOT_SLUG });
  for (const status of ["running", "done"] as const) runs.transition(id, status);
}

/**
 * Reads the controller anew at each attempt, so it also works right after a restart. It compares
 * just the fields given, and fails when they do not match in time.
 */
const reaches = (app: Application, runId: string, run: Partial<Run>) =>
  vi.waitFor(() => expect(app.controller.runs.get(runId)).toMatchObject(run));

// Seven kinds times two causes make 14 tests. A row such as "goal-turn" becomes ["quit",
// "goal-turn", expected] and ["lost", "goal-turn", expected].
test.each(rows.flatMap((row) => (["quit", "lost"] as const).map((cause) => [cause, ...row] as const)))(
  "an application that ends (%s) meets a run for: %s",
  async (cause, _kind, { submit, quit: [atWork, waiting] }) => {
    const app = await application();
    const working = await submit(app, JSON.stringify(worksOn));
    await reaches(app, working, { status: "running" });
    // Submitted while the first is running in the same thread, so it has to wait.
    const next = await submit(app, JSON.stringify(done));
    sideQuestion(app);
    if (cause === "quit") await app.restart();
    else await app.crash();
    await reaches(app, working, { status: "error", endCause: cause });
    // A waiting run that ends has "quit" as its cause even after a crash: for a prompt with the
    // cause "lost", the run at work ends as "lost" and the waiting one as "quit".
    await reaches(app, next, waiting === "begins" ? { status: "done" } : { status: "error", endCause: "quit" });

    // Gives the run that took the work over, or the same id if none did.
    const latest = () => app.controller.runs.latestFor(working)!.id;
    if (atWork === "ends") return void expect(latest()).toBe(working);
    await vi.waitFor(() => expect(latest()).not.toBe(working));
    // The successor plays the same script, which does not finish, so "running" is a state that
    // lasts.
    await reaches(app, latest(), { status: "running" });
  },
);

test.each(["prompt", "delivery"] as const)("a goal goes on after a quit has cut off a run for: %s", async (kind) => {
  const app = await application();
  const { threadId } = app.first;
  const working = await kinds[kind]!.submit(app, JSON.stringify(worksOn));
  await reaches(app, working, { status: "running" });
  // Created once the run is at work, so that run is no turn of the goal. The goal's first turn can
  // come only from the restart.
  app.controller.goals.create({ threadId, objective: "Hats", criteria: [] });
  await app.restart();
  const latest = () => app.controller.runs.listForThread(threadId).at(-1);
  await vi.waitFor(() => expect(latest()).toMatchObject({ kind: "goal-turn" }));
});

test("a goal that the person has paused takes no turn, neither one that waited nor one that was cut off", async () => {
  const app = await application();
  const { threadId } = app.first;
  const turn = kinds["goal-turn"]!;
  // Built anew per call from the current execution, so it would also serve after a restart.
  const pause = () => goalOperations(app.execution).command(threadId, "pause");
  app.model.isReady = false;
  const waiting = await turn.submit(app, JSON.stringify(done));
  await reaches(app, waiting, { status: "queued" });
  const standstill = () => goalOperations(app.execution).get(threadId).goal?.standstill;
  await vi.waitFor(() => expect(standstill()).toBe("not_ready"));
  pause();
  // Checked without polling: pausing must clear the standstill by the time the command returns.
  expect(standstill()).toBeNull();
  await reaches(app, waiting, { status: "cancelled" });

  app.model.isReady = true;
  app.controller.goals.resume(threadId);
  const working = await turn.submit(app, JSON.stringify(worksOn));
  await reaches(app, working, { status: "running" });
  pause();
  await app.restart();
  // The table says "again" for a goal's turn that was cut off; the pause before the restart is
  // what keeps a successor away.
  expect(app.controller.runs.latestFor(working)!.id).toBe(working);
});

test.each(rows)("a model that is signed out meets a run for: %s", async (_kind, { submit, notReady }) => {
  const app = await application();
  app.model.isReady = false;
  const runId = await submit(app, JSON.stringify(done));
  await reaches(app, runId, notReady === "ends" ? { status: "error" } : { status: "queued" });
  // Else nobody could make a backup meanwhile.
  await vi.waitFor(() => expect(app.execution.threadRuns.coordinator.activeRuns()).toEqual([]));
});

test.each(rows)("a thread that only answers meets a run for: %s", async (_kind, { submit, asking }) => {
  const app = await application();
  app.controller.threads.setMode(app.first.threadId, "asking");
  // Being async turns an error that a synchronous `submit` throws into a rejected promise. Without
  // it the error would escape before `expect` could look at it.
  const begins = async () => submit(app, JSON.stringify(done));
  if (asking === "begins") await reaches(app, await begins(), { status: "done" });
  else await expect(begins()).rejects.toThrow(HeldByMode);
});

test("a goal's turn that waits stays away from a thread that only answers by then", async () => {
  const app = await application();
  app.model.isReady = false;
  const runId = await kinds["goal-turn"]!.submit(app, JSON.stringify(done));
  await reaches(app, runId, { status: "queued" });
  // The order matters: the turn was accepted while the thread's mode still allowed it. With the
  // model ready again, the mode is all that is left to hold it.
  app.controller.threads.setMode(app.first.threadId, "asking");
  app.model.isReady = true;
  await app.restart();
  // Lets through just the ticks of this run. The signal is never aborted, so the `break` after the
  // first tick is what ends the loop.
  const told = app.execution.activity.subscribe((tick) => tick.runId === runId, new AbortController().signal);
  for await (const { holds, label } of told) {
    expect({ holds, label }).toEqual({
      holds: true,
      label: "Waits for another mode: this thread only answers or plans",
    });
    break;
  }
  expect(app.controller.runs.get(runId).status).toBe("queued");
});

test.each(rows)("the person deletes, and repeats, a run for: %s", async (kind, { submit, deleted }) => {
  const app = await application();
  const { controller, execution } = app;
  const working = await submit(app, JSON.stringify(worksOn));
  await reaches(app, working, { status: "running" });
  const next = await submit(app, JSON.stringify(done));
  // Removing a queued run takes the token that holding it gave. The waiting run goes first, so it
  // cannot begin once the working one is cancelled.
  const { holdToken } = execution.threadRuns.queuedPrompts.hold(next);
  await execution.threadRuns.queuedPrompts.remove(next, holdToken);
  expect(controller.runs.find(next)?.status ?? "gone").toBe(deleted);

  await execution.cancelRun(working);
  await reaches(app, working, { status: "cancelled", endCause: "stopped" });
  // A prompt ends the test here, since repeating it throws; the other kinds get a new run of the
  // same kind.
  if (kind === "prompt") return void expect(() => controller.repeat(working)).toThrow("can't be sent again");
  const again = controller.repeat(working);
  await reaches(app, again, { status: "running", kind });
  expect(controller.runs.latestFor(working)!.id).toBe(again);
});
