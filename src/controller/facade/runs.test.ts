/*
 * Follows prompts through a whole controller, from submission to the stored run, its files, the
 * thread's goal and the announcements. open makes a project and an empty thread and returns
 * helpers bound to them, so a test mostly states what differs from a plain "Go". Several tests
 * compare the stored rows before and after a call, which shows that a repeated or refused request
 * wrote nothing. The order of submissions matters, since the first run of a thread is prepared and
 * the next one waits in the queue.
 */
import { randomUUID } from "node:crypto";
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { RunIntent } from "#ipc/runs.ts";
import type { SandboxStarter } from "#ipc/threads.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { failureReply } from "../operations/failure-reply.ts";

/**
 * Four base64 characters, one of them padding, hold two bytes, which is the byteSize expected when
 * the file is read back.
 */
const note = { filename: "note.txt", mediaType: "text/plain", url: "data:text/plain;base64,aGk=" };

/** A controller with an empty thread that was made for a model, and what its listeners hear. */
async function open(starter: Partial<SandboxStarter> = {}) {
  const controller = await temporaryController();
  const project = await addProject(controller.database, await temporaryFolder());
  const threadId = randomUUID();
  await controller.createSandboxStarter({
    threadId,
    projectId: project.id,
    modelSelection: { kind: "model", engineId: "codex/fast", reasoningLevel: "high" },
    modeSetting: "auto",
    ...starter,
  });
  // The listeners are added after the thread was made, so they hear only what the test itself
  // does.
  const accepted = vi.fn();
  const changed = vi.fn();
  controller.onRunAccepted(accepted);
  controller.onThreadChanged(changed);
  const { dataDir, sqlite } = controller.database;
  return {
    controller,
    threadId,
    accepted,
    changed,
    // Each call gets a new run id unless rest names one. rest is spread last, so it can also
    // replace the thread id.
    submit: (intent: Partial<RunIntent> = {}, rest: object = {}) =>
      controller.submitRun({ runId: randomUUID(), threadId, intent: { prompt: "Go", ...intent }, ...rest }),
    // The folder may not exist before a file is stored, so a failed reading counts as no files.
    runsWithFiles: () => readdir(join(dataDir, "attachments")).catch(() => []),
    // Takes whole rows of the three tables, so a changed column shows up as well as an added row.
    everything: () =>
      ["threads", "runs", "run_attachments"].map((table) => sqlite.prepare(`SELECT * FROM ${table}`).all()),
  };
}

test("a prompt is submitted once, and its repetition changes nothing but is announced", async () => {
  const { accepted, controller, everything, runsWithFiles, submit, threadId } = await open();
  const runId = randomUUID();
  // Used for the first submission and its repetition alike: the same run id with the same content
  // is what makes a replay.
  const request = { runId, attachments: [note], runSettings: { brevity: "terse" } };
  const first = await submit({ prompt: "Fix the build" }, request);
  // The request names no model, so engine and reasoning level come from the thread's starter.
  expect(first).toMatchObject({
    run: { id: runId, status: "preparing", intent: { engineId: "codex/fast", reasoningLevel: "high" } },
    replay: false,
  });
  // The first run is still preparing, so this one is queued. It names another engine, and the
  // thread's reasoning level, chosen for codex/fast, is not carried over to it.
  const next = await submit({ engineId: "claude/other" }, { runSettings: null });
  expect(next.run).toMatchObject({ status: "queued", intent: { prompt: "Go", engineId: "claude/other" } });
  expect(next.run.intent.reasoningLevel).toBe(undefined);
  expect(controller.threads.get(threadId)).toMatchObject({ title: "Fix the build", runSettings: null });
  // Settings are kept for each run: clearing them with the second prompt empties the thread's,
  // while the first run stays terse.
  expect([runId, next.run.id].map((id) => controller.runs.runSettingsOf(id)?.brevity)).toEqual(["terse", undefined]);

  const stored = everything();
  expect(await submit({ prompt: "Fix the build" }, request)).toEqual({ ...first, replay: true });
  expect(everything()).toEqual(stored);
  // Two submissions and one replay make three announcements.
  expect(accepted.mock.calls).toEqual([[threadId], [threadId], [threadId]]);
  expect(await readdir(join(controller.database.dataDir, "attachments", runId))).toHaveLength(1);
  expect(await runsWithFiles()).toEqual([runId]);
});

test("a submission that is refused leaves nothing behind and is not announced", async () => {
  const { accepted, everything, runsWithFiles, submit, threadId } = await open();
  const { run } = await submit();
  const stored = everything();
  accepted.mockClear();
  const conflict = "This run id already belongs to a different request.";
  // Without a verdict of its own, a case expects "rejected". The first two reuse a run id, once
  // with another prompt and once with the same prompt but an added file, and both conflict.
  const cases: [intent: Partial<RunIntent>, rest: object, error: string, verdict?: object][] = [
    [{ prompt: "Stop" }, { runId: run.id }, conflict],
    [{}, { runId: run.id, attachments: [note] }, conflict],
    [{ prompt: "/GOAL status" }, {}, "A new thread goal must include an objective."],
    [{}, { threadId: randomUUID() }, "Thread not found.", { acceptance: "unknown" }],
    [
      {},
      { attachments: [{ ...note, url: "data:video/mp4;base64,aGk=" }] },
      "note.txt has unsupported media type video/mp4.",
    ],
    [{ engineId: "" }, {}, expect.stringMatching(/^engineId: /)],
    [{}, { runSettings: "none" }, expect.any(String)],
  ];
  for (const [intent, rest, error, verdict = { acceptance: "rejected" }] of cases) {
    // Files and settings go along by default, so that a refusal has something it could leave
    // behind. A case's own values come last and win.
    const failure = submit(intent, { attachments: [note], runSettings: { brevity: "terse" }, ...rest });
    // Were a submission accepted, its result would land in reply and fail the comparison below.
    const reply = await failure.catch((reason) => failureReply("submitRun", reason));
    expect(reply).toEqual({ ok: false, error, ...verdict });
  }
  expect(everything()).toEqual(stored);
  expect(await runsWithFiles()).toEqual([]);
  expect(accepted).not.toHaveBeenCalled();
  // Words that only begin like the command are a prompt.
  expect(await submit({ prompt: "See docs/goal and /goals" })).toMatchObject({ run: { threadId } });
});

test("a goal follows the waiting prompt that set it, and no other", async () => {
  const { controller, submit, threadId } = await open();
  const { goals, runs } = controller;
  // Occupies the thread, so that the goal prompt after it waits in the queue and can still be
  // edited.
  await submit();
  const { run } = await submit({ prompt: "/goal Ship it" });
  const hold = () => runs.holdQueuedPrompt(run.id).holdToken;
  // Takes a new hold for each edit, as the update needs a hold token.
  const edit = (prompt: string) => runs.updateQueuedPrompt(run.id, hold(), prompt);
  const goal = () => goals.panel(threadId)?.objective;
  edit("/goal Ship it all");
  expect(goal()).toBe("Ship it all");
  goals.pause(threadId);
  // The command also counts at the end of a prompt. The objective is still "Ship it all", so the
  // goal stays paused and is not started anew.
  edit("Ship it all /goal");
  expect(goals.live(threadId)?.state).toBe("paused");
  // Without the command the prompt sets no goal any more, and the one it had set goes.
  edit("Ship it all");
  expect(goal()).toBe(undefined);

  edit("/goal Ship it");
  goals.clear(threadId);
  await submit({ prompt: "/goal Polish it" });
  // The token is taken outside the expectation, so the error can only come from the update. It
  // still works for the deletion below.
  const holdToken = hold();
  expect(() => runs.updateQueuedPrompt(run.id, holdToken, "/goal Ship it all")).toThrow(
    "This thread already has a live goal. End it before starting another.",
  );
  expect(runs.get(run.id).intent.prompt).toBe("/goal Ship it");
  // This prompt's own goal was cleared before, so deleting it must leave the goal of the other
  // prompt alone.
  runs.deleteQueuedPrompt(run.id, holdToken);
  expect(goal()).toBe("Polish it");
  // The deleted run is gone from the list, which leaves the first run and then this one.
  const [, polish] = runs.listForThread(threadId);
  runs.deleteQueuedPrompt(polish!.id, runs.holdQueuedPrompt(polish!.id).holdToken);
  expect(goal()).toBe(undefined);
});

test("a side question runs beside the thread's work", async () => {
  const { accepted, changed, controller, submit, threadId } = await open();
  await submit();
  accepted.mockClear();
  // The run id is fixed, so that the same question can be sent twice and recognised.
  const question = { runId: randomUUID(), threadId, intent: { prompt: "Why?" }, attachments: [note] };
  const asked = await controller.acceptContextualAsk(question);
  expect(asked).toMatchObject({ run: { status: "preparing", mode: "asking" }, replay: false });
  expect(await controller.acceptContextualAsk(question)).toEqual({ ...asked, replay: true });
  // A side question is announced as a change of the thread and not as an accepted run. The replay
  // adds no call.
  expect([accepted.mock.calls, changed.mock.calls]).toEqual([[], [[threadId]]]);

  // Both follow-ups name the same run. The first takes the place after it, so the second, with
  // another run id, is refused.
  const followup = { threadId, intent: { prompt: "And then?" }, contextualFollowupOfRunId: question.runId };
  await controller.acceptContextualAsk({ ...followup, runId: randomUUID() });
  await expect(controller.acceptContextualAsk({ ...followup, runId: randomUUID() })).rejects.toThrow(
    "This contextual conversation already has a newer follow-up. Refresh and continue from the latest answer.",
  );
});

test("a prompt's file comes back as it was sent, or not at all", async () => {
  const { controller, submit } = await open();
  const { run } = await submit({}, { attachments: [note] });
  const [file] = controller.attachments.summaries([run.id]).get(run.id)!;
  expect(await controller.runAttachment(run.id, file!.id)).toEqual({
    id: file!.id,
    byteSize: 2,
    ...note,
  });
  expect(controller.runs.get(run.id)).toEqual(run);

  // The new content is two bytes long like the old, so the damage cannot be told from the size.
  await writeFile(join(controller.database.dataDir, "attachments", run.id, file!.id), "ho");
  await expect(controller.runAttachment(run.id, file!.id)).rejects.toThrow("The stored copy of note.txt is damaged.");
  await expect(controller.runAttachment(run.id, randomUUID())).rejects.toThrow("Attachment not found.");
  // runs.get throws at once instead of rejecting, hence the function around it.
  expect(() => controller.runs.get(randomUUID())).toThrow("Run not found.");
});
