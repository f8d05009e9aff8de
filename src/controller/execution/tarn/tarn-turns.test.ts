/*
 * Drives TarnTurns against a temporary controller in which no engine works: a run counts as
 * running once it is accepted, and the test decides what it says and how it ends. `conversation`
 * sets this up and returns the handles. A test usually sends a message, awaits `dispatch` for a
 * round, ends or replies for the newest entry of `begun`, and then compares posts, turns and
 * reasons in storage. Since rounds go by what is stored, `restart` can swap in a new TarnTurns
 * halfway.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { EndCause } from "#shared/product/run-rules.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { Run } from "../../storage/runs/run.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import { TarnTurns } from "./tarn-turns.ts";

/**
 * Without a status the run ends as done. `says` is the final message of the run, which is not yet
 * a post in the forum.
 */
type End = { says?: string; status?: "done" | "error" | "cancelled"; error?: string; cause?: EndCause };

/** A conversation with Tarn in which the test ends the runs. */
async function conversation({ model = true } = {}) {
  const controller = await temporaryController();
  const { database, forum, runs, settings, tarn, tarnTurns } = controller;
  const { id: projectId } = await addProject(database, await temporaryFolder());
  if (model)
    settings.set("conversation-preferences", { defaultModelSelection: { kind: "model", engineId: "codex:gpt" } });
  const bus = createSqliteRunBus(database);
  const options = {
    controller,
    whyNotNow: vi.fn(async (): Promise<string | null> => null),
    // Changes the status before the promise resolves, so the round that calls a run off can settle
    // its turn as well.
    cancelRun: async (id: string) => runs.transition(id, "cancelled", "Stopped."),
    changed() {},
    log: vi.fn(),
  };
  // Replaced by `restart`. The listener and the handles below read the variable when they are
  // called, so they reach the newest one.
  let turns = new TarnTurns(options);
  const begun: Run[] = [];
  controller.onTarnPosted(() => turns.dispatch());
  // Fires for runs of workers too, so `begun` is not limited to Tarn's own turns.
  controller.onRunAccepted((threadId) => {
    const run = runs.listAllForThread(threadId).at(-1)!;
    runs.transition(run.id, "running");
    begun.push(run);
  });
  await controller.enableTarn({ projectId });
  return {
    controller,
    projectId,
    begun,
    log: options.log,
    whyNotNow: options.whyNotNow,
    // Each call has a request id of its own, so equal texts still count as separate messages.
    send: (body: string, attachments: ModelAttachment[] = []) =>
      controller.sendToTarn({ projectId, requestId: randomUUID(), body, attachments }),
    dispatch: () => turns.dispatch(),
    /** As after a crash. */
    restart() {
      // The new instance knows nothing of what the old one held in memory, such as which turn
      // waits for Docker and since when.
      turns.close();
      turns = new TarnTurns(options);
      return turns.dispatch();
    },
    async end({ id }: { id: string }, { says, status = "done", error, cause }: End = {}) {
      // Published before the status changes, because settling an ended run reads its final
      // message.
      if (says)
        await bus.publish(id, { kind: "done", data: { result: { finalMessage: says } } } as unknown as TarnEvent);
      runs.transition(id, status, error, undefined, cause);
      await turns.dispatch();
    },
    // Posts while the run still goes on. The source run ties the post to the turn, which then
    // counts as answered however the run ends.
    reply: ({ id }: Run, body: string) =>
      forum.reply({ topicId: tarn.forRun(id).topicId!, body, author: { botSlug: "project_lead" }, sourceRunId: id }),
    // The brackets in the title would break the link in the worker update if they were not escaped
    // there.
    commission: ({ id }: Run) =>
      controller.startTarnWorkstream({
        callerRunId: id,
        projectId,
        title: "Hats] [x",
        prompt: "Knit hats",
        mode: "implementing",
        requestKey: "hats",
        engineId: "codex:gpt",
        requestHash: "hash",
        threadId: randomUUID(),
      }),
    posts: () =>
      forum
        .get(tarn.context({ projectId }).topicId!, null)
        .posts.map(({ author, body }) => `${author.botSlug ?? "person"}: ${body}`),
    // In the order in which the turns were stored, one row for each.
    turns: () =>
      database.sqlite
        .prepare("SELECT origin, status, error FROM tarn_turns ORDER BY rowid")
        .all()
        .map(({ origin, status, error }) => [origin, status, error]),
    newestTurn: () => tarnTurns.newest(`project:${projectId}`)!,
  };
}

test("one turn answers all messages that came before it, and one that comes meanwhile gets the next", async () => {
  const { begun, dispatch, end, posts, reply, send, turns } = await conversation();
  // Sent together, before any run could answer the first, so one run has to cover both.
  const [first, second] = await Promise.all([send("We need hats."), send("In red.")]);
  expect(first.topicId).toBe(second.topicId);
  await dispatch();
  expect(begun).toHaveLength(1);
  const { engineId, mode, prompt } = begun[0]!.intent;
  expect([engineId, mode]).toEqual(["codex:gpt", "asking"]);
  // The newest message is the event to answer, and the earlier one appears among the posts of the
  // conversation.
  expect(prompt).toContain("Current event (untrusted conversation content):\nIn red.\n\n");
  expect(prompt).toContain('"author":"person","body":"We need hats."');
  await send("And gloves?");
  await dispatch();
  // The third message waits, since a conversation has one turn at a time.
  expect(begun).toHaveLength(1);

  reply(begun[0]!, "Which wool?");
  // This run has posted already, so its final words are not posted as well. The next one posts
  // nothing, so its final words become the reply.
  await end(begun[0]!, { says: "I have replied." });
  expect(begun).toHaveLength(2);
  await end(begun[1]!, { says: "Gloves, too." });
  expect(posts()).toEqual([
    "person: We need hats.",
    "person: In red.",
    "person: And gloves?",
    "project_lead: Which wool?",
    "project_lead: Gloves, too.",
  ]);
  // Three messages make three turns but only two runs: the first run answers two of them.
  expect(turns()).toEqual(Array(3).fill(["human", "answered", null]));
  await dispatch();
  expect(begun).toHaveLength(2);
});

test("Tarn gets the files of the message that it answers", async () => {
  const { begun, controller, dispatch, send } = await conversation();
  await send("Compare these.", [
    { filename: "hats.csv", mediaType: "text/csv", byteSize: 5, url: "data:text/csv;base64,aGF0LDk=" },
  ]);
  await dispatch();
  const [{ id }] = begun as [Run];
  // Looked up by the run's id, which shows that the files went along with the run and did not just
  // stay with the message.
  expect(controller.attachments.summaries([id]).get(id)).toMatchObject([{ filename: "hats.csv", byteSize: 5 }]);
});

/**
 * Spelled out here, so a change of the wording in storage shows up as a failing test.
 */
const NO_REPLY = "Tarn ended without a reply. Send a message to try again.";
// In the second case the run says something before it fails. Such words are no answer, so they
// must not appear among the posts.
test.each<[string, End, string]>([
  ["says nothing", {}, NO_REPLY],
  ["fails", { says: "I am looking into it.", status: "error", error: "The model is gone." }, "The model is gone."],
])("a turn that %s is told to the person, and tried again no more than it may", async (_, ending, error) => {
  const { begun, controller, dispatch, end, posts, projectId, send } = await conversation();
  await send("Hats!");
  // Nine looks are well above the three runs allowed, so a missing limit would show. Once no
  // further run begins, `begun[tries]` is undefined and the loop only looks again.
  for (let tries = 0; tries < 9; tries++) {
    await dispatch();
    const run = begun[tries];
    if (run) await end(run, ending);
  }
  expect(begun.length).toBeLessThanOrEqual(3);
  expect(controller.tarn.context({ projectId })).toMatchObject({ replyFailed: true, lastError: error, working: false });
  expect(posts()).toEqual(["person: Hats!"]);
});

test("without a model, or while the person wants none, nothing starts and the reason is told", async () => {
  const { begun, controller, dispatch, projectId, send } = await conversation({ model: false });
  const scope = { projectId };
  await send("Hats!");
  await dispatch();
  // Without an engine the turn fails with advice for the person, and no run is made.
  expect(controller.tarn.context(scope).lastError).toContain("Choose a default model in Settings");

  controller.settings.set("conversation-preferences", {
    defaultModelSelection: { kind: "model", engineId: "api:openai/gpt" },
  });
  await controller.tarnAutonomyCommand({ ...scope, action: "pause", requestId: randomUUID() });
  await send("Now?");
  await dispatch();
  const reason = () => controller.tarnAutonomy.view(scope).status.blockedReason;
  // A pause holds the turn back and does not fail it, so it can start once Tarn is enabled again.
  expect(reason()).toBe("Tarn is paused. Pending direction and results are preserved.");

  await controller.enableTarn(scope);
  await dispatch();
  expect(begun).toHaveLength(1);
});

test("a message waits for Docker or the model without using up its tries, and a new one looks at once", async () => {
  const { begun, controller, dispatch, projectId, send, whyNotNow } = await conversation();
  const standing = () => {
    const { lastError, working } = controller.tarn.context({ projectId });
    return [lastError, working, controller.tarnAutonomy.view({ projectId }).status.blockedReason];
  };
  whyNotNow.mockResolvedValue("Waits for Docker");
  await send("Hats!");
  for (let look = 0; look < 5; look++) await dispatch();
  expect(standing()).toEqual([null, false, "Waits for Docker"]);
  // The reason is remembered for a minute for this turn, so the later looks repeat it and do not
  // ask again.
  expect(whyNotNow).toHaveBeenCalledOnce();
  whyNotNow.mockResolvedValue(null);
  await dispatch();
  // Docker is there by now, but the same turn was looked at less than a minute ago, so the
  // remembered reason still counts.
  expect(begun).toEqual([]);
  // Brings a turn with another id, to which the remembered reason does not apply.
  await send("Hello?");
  await dispatch();
  expect(begun).toHaveLength(1);
  expect(standing()).toEqual([null, true, null]);
});

test("the conversation hears once how a worker fared, when nothing follows by itself any more", async () => {
  const { begun, commission, controller, dispatch, end, posts, reply, restart, send, turns } = await conversation();
  await send("Hats!");
  await dispatch();
  const { thread, firstRun } = await commission(begun[0]!);
  reply(begun[0]!, "I have them made.");
  await end(begun[0]!);
  // While this hold is taken the worker's thread is not at rest, so nothing is reported although
  // its first run has ended.
  const release = controller.holds.take(thread.id, "goal-check");
  await end(firstRun, { says: "One hat." });
  const id = controller.submitGoalContinuation({
    threadId: thread.id,
    parentRunId: firstRun.id,
    goalId: controller.goals.live(thread.id)!.id,
    prompt: "Go on",
  })!;
  await end({ id }, { says: "Two hats." });
  // Still only the person's message and Tarn's reply: two worker runs have ended, but the thread
  // is held.
  expect(posts()).toHaveLength(2);
  controller.goals.pause(thread.id, "awaiting human acceptance");
  release();
  await restart();
  await dispatch();
  // One update for both runs, with the words of the last, and the second look adds no other.
  expect(posts().slice(2)).toEqual([
    `tarnwick: Worker update: [Hats\\] \\[x](/app/thread/${thread.id}) ended with status done. Its goal is paused (awaiting human acceptance).\n\nTwo hats.`,
  ]);
  // The update calls for a turn of its own, with the origin "worker". The slice leaves out the
  // human turn.
  expect(turns().slice(1)).toEqual([["worker", "running", null]]);
  expect(begun.at(-1)!.intent.prompt).toContain("Latest human direction (untrusted conversation content):\nHats!");

  // What ended while the application was closed.
  controller.runs.transition(begun.at(-1)!.id, "cancelled");
  await restart();
  // The run was cancelled without a message or any words, so the general text stands in as the
  // error.
  expect(turns().at(-1)).toEqual(["worker", "failed", NO_REPLY]);
});

test("however often the person quits, a message is answered soon after the next start, and once", async () => {
  const { begun, dispatch, end, reply, restart, send, turns } = await conversation();
  await send("Hats!");
  await dispatch();
  for (let quits = 0; quits < 4; quits++) {
    await end(begun.at(-1)!, { status: "error", cause: "quit" });
    await restart();
  }
  // The first run and one more for each of the four quits. That is beyond the three allowed for
  // failing turns, so a quit does not use up a try.
  expect(begun).toHaveLength(5);
  reply(begun.at(-1)!, "Which wool?");
  await end(begun.at(-1)!, { status: "error", cause: "quit" });
  await restart();
  // The reply was posted before the quit, so the turn is settled as answered and no sixth run
  // begins.
  expect(begun).toHaveLength(5);
  expect(turns().at(-1)).toEqual(["human", "answered", null]);
});

test("a turn that fails once its reply is posted has answered, and is not tried again", async () => {
  const { begun, controller, dispatch, end, posts, projectId, reply, send, turns } = await conversation();
  await send("Hats!");
  await dispatch();
  reply(begun[0]!, "Which wool?");
  // The error does not count against the turn, because whether it is answered depends on the post
  // alone.
  await end(begun[0]!, { status: "error", error: "The model is gone." });
  await dispatch();
  expect(begun).toHaveLength(1);
  expect(posts()).toEqual(["person: Hats!", "project_lead: Which wool?"]);
  expect(turns()).toEqual([["human", "answered", null]]);
  expect(controller.tarnAutonomy.view({ projectId }).status.recentCycles).toMatchObject([{ status: "completed" }]);
});

test("a pause ends the turn that is under way, and what it has not answered is taken up afterwards", async () => {
  const { begun, controller, dispatch, projectId, reply, send, turns } = await conversation();
  const command = async (action: "pause" | "resume" | "run_now") => {
    // The dispatch that follows carries the command out: it cancels what a pause forbids and
    // starts what may go on again.
    await controller.tarnAutonomyCommand({ projectId, action, requestId: randomUUID(), force: true });
    await dispatch();
  };
  const statuses = () => begun.map(({ id }) => controller.runs.get(id).status);
  await send("Hats!");
  await dispatch();
  await command("pause");
  expect(statuses()).toEqual(["cancelled"]);
  expect(controller.tarn.context({ projectId }).lastError).toBeNull();
  await command("resume");
  // The first run had posted nothing, so the message is still open and gets a second run.
  expect(statuses()).toEqual(["cancelled", "running"]);
  reply(begun[1]!, "Which wool?");
  await command("pause");
  await command("resume");
  // This time the reply came before the pause, so resuming starts nothing.
  expect(statuses()).toEqual(["cancelled", "cancelled"]);
  expect(turns().at(-1)).toEqual(["human", "answered", null]);
  expect(controller.tarn.context({ projectId })).toMatchObject({ replyFailed: false, working: false });

  await command("run_now");
  await command("pause");
  await command("resume");
  // No scheduler runs in this test, so the step that it would take is called by hand.
  controller.tarnAutonomy.materialize();
  await dispatch();
  // Leaves out the two runs for the message. The review that was cut off by the pause comes back
  // as the same kind.
  expect(begun.slice(2).map(({ intent }) => /This is a (\w+) review/.exec(intent.prompt)?.[1])).toEqual([
    "manual",
    "manual",
  ]);
});

test("a turn that comes to no end is stopped when it has used up the allowance, and says so", async () => {
  const { begun, controller, dispatch, projectId, send } = await conversation();
  const defaultModelSelection = { kind: "model", engineId: "api:openai/gpt" };
  controller.settings.set("conversation-preferences", { defaultModelSelection });
  await send("Hats!");
  await dispatch();
  const spend = async (cost: number) => {
    const call = { callId: randomUUID(), status: "complete" as const, cost, tokens: { inputTokens: 1 } };
    controller.usage.record(begun[0]!.id, { kind: "modelCall", payload: call });
    await dispatch();
    return controller.runs.get(begun[0]!.id).status;
  };
  // 4.90 stays below the allowance of 5.00. Another 0.20 makes 5.10, and the round that follows
  // cancels the run.
  expect(await spend(4.9)).toBe("running");
  expect(await spend(0.2)).toBe("cancelled");
  expect(controller.tarn.context({ projectId }).lastError).toContain("this reply alone had cost $5.10 without an end");
  expect(controller.tarnAutonomy.view({ projectId }).status.blockedReason).toContain("The review allowance of $5.00");
  // The cancelled turn is not tried again, which would only spend more.
  expect(begun).toHaveLength(1);
});
