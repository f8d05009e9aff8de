/*
 * Drives the local-tarn route as a turn's own agent would, over a served thread. The set-up sends
 * a message to Tarn, starts the turn that results and sets its run running, then hands out a tool
 * function bound to that run beside the controller. The tests call tools in sequence and compare
 * answers, refusals and controller state, so later steps in a test lean on the runs and posts that
 * earlier ones made. Refusals come back as a pair of status and message.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { addProject } from "#test/projects.ts";
import { servedThread } from "#test/served-thread.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { parkOnAsk } from "../storage/runs/run-questions.ts";

/** A turn of Tarn at work, in a conversation of one project or of the whole device. */
async function turnOfTarn({ onDevice = false } = {}) {
  // Does nothing but answer ok, so a stop can be judged by the run ids passed to it and their
  // order.
  const cancelRun = vi.fn(async () => ({ ok: true }));
  const served = await servedThread({ folder: await temporaryFolder(), cancelRun });
  const { agentOf, controller, project } = served;
  const { runs, settings, tarnTurns } = controller;
  settings.set("conversation-preferences", { defaultModelSelection: { kind: "model", engineId: "codex:gpt" } });
  const scope = onDevice ? {} : { projectId: project.id };
  await controller.enableTarn(scope);
  const { topicId } = await controller.sendToTarn({ ...scope, requestId: randomUUID(), body: "We need hats." });
  // Sending the message is what brings up this turn, so it has to come first. Without a candidate,
  // or if startTarnTurn gives nothing back, the set-up throws here rather than failing later in a
  // tool call.
  const [turn] = tarnTurns.candidates();
  const start = { turnId: turn!.id, projectId: turn!.projectId, prompt: "Reply", engineId: "codex:gpt" };
  const { runId } = (await controller.startTarnTurn({ ...start, capturedThrough: turn!.row }))!;
  // The route turns away runs that are not running, so the transition must precede the first tool
  // call.
  const agent = await agentOf(runs.transition(runId, "running"));
  return {
    ...served,
    cancelRun,
    scope,
    topicId,
    turnRunId: runId,
    tool: (tool: string, args: object = {}) => agent.call("local-tarn", { tool, args }),
    /** Anybody else's. */
    other: served.call,
  };
}

const hats = { title: "Hats", prompt: "Knit hats", mode: "implementing", requestKey: "hats" };

test("a turn starts a thread once, guides it, and stops it", async () => {
  const { cancelRun, controller, project, tool } = await turnOfTarn();
  const commission = { ...hats, projectId: project.id };
  const started = await tool("tarn_start_thread", commission);
  const { runId, threadId } = started as { runId: string; threadId: string };
  expect(started).toEqual({ threadId, runId, link: `/app/thread/${threadId}`, replay: false });
  // The same key with the same arguments gives back the first thread and run. The stored request
  // is compared by a hash of its arguments, so the changed prompt below is refused under the key
  // "hats" and starts no second thread.
  expect(await tool("tarn_start_thread", commission)).toEqual({ ...started, replay: true });
  expect(await tool("tarn_start_thread", { ...commission, prompt: "Knit gloves" })).toEqual([
    403,
    "This requestKey already belongs to a different commission.",
  ]);
  // The commission names no engine, so the new run takes the one of the calling turn.
  expect(controller.runs.get(runId).intent).toMatchObject({ engineId: "codex:gpt", mode: "implementing" });
  expect(controller.threads.get(threadId).title).toBe("Hats");

  controller.runs.transition(runId, "running");
  // Leaves the run waiting on an open question. A message sent now is still queued, but its note
  // has to say that it waits behind the person's answer.
  parkOnAsk(controller.database.sqlite, runId, { kind: "question.ask", data: { token: "q", prompt: "Colour?" } });
  const message = { threadId, expectedLatestRunId: runId, message: "In red.", requestKey: "red" };
  const guided = await tool("tarn_message_thread", message);
  expect(guided).toMatchObject({ queued: true, note: expect.stringContaining("waits for the person's answer") });
  const { runId: guidance } = guided as { runId: string };
  // A message's run id is derived from scope, thread and requestKey, so the repeat finds the run
  // it made before. A replay carries neither queued nor note.
  expect(await tool("tarn_message_thread", message)).toEqual({ runId: guidance, replay: true });
  // Still names the first run although the guidance is now the newest, so this stop is refused.
  // Reading the thread gives the current id, with which the second attempt passes.
  const stop = { threadId, expectedLatestRunId: runId, reason: "No more hats." };
  expect(await tool("tarn_stop_thread", stop)).toEqual([
    403,
    "This thread has newer direction. Read it again before stopping it.",
  ]);
  const { latestRunId } = (await tool("tarn_read_thread", { threadId })) as { latestRunId: string };
  const nextFireAt = new Date().toISOString();
  const later = { reason: "Look again", prompt: null, recurrence: null, maxOccurrences: 1, expiresAt: null };
  // Gives the stop something to clear: the list of pending wakeups must be empty afterwards.
  controller.wakeups.setWakeup(threadId, runId, { kind: "wakeup", nextFireAt, ...later });
  expect(await tool("tarn_stop_thread", { ...stop, expectedLatestRunId: latestRunId })).toEqual({
    cancellationRequested: 2,
    reason: "No more hats.",
  });
  // Both the running run and the queued guidance were live, which makes the count of 2 above, and
  // they are cancelled in that order.
  expect(cancelRun.mock.calls).toEqual([[runId], [guidance]]);
  expect(controller.wakeups.pending(threadId)).toEqual([]);
  // The new key makes this a new message instead of a replay, so the stopped workstream refuses
  // it.
  expect(await tool("tarn_message_thread", { ...message, requestKey: "blue" })).toEqual([
    403,
    expect.stringContaining("This workstream was stopped or reviewed."),
  ]);
});

test("a turn reaches only what belongs to its conversation, and other runs have none of its tools", async () => {
  const { controller, other, project, run, startRun, tool, turnRunId } = await turnOfTarn();
  const { id: elsewhere } = await addProject(controller.database, await temporaryFolder());
  const foreign = controller.threads.start({
    threadId: randomUUID(),
    projectId: elsewhere,
    intent: { prompt: "Add shoes" },
  });
  const read = (threadId: string) => tool("tarn_read_thread", { threadId });
  // The refusals differ by what is found first: a foreign project and an internal thread give 403,
  // while an id that matches no thread fails in the lookup itself and gives 409.
  expect(await read(foreign.thread.id)).toEqual([403, "That project is outside this conversation."]);
  expect(await read(controller.runs.get(turnRunId).threadId)).toEqual([403, "That is an internal agent thread."]);
  expect(await read(randomUUID())).toEqual([409, "Thread not found."]);
  const { id, threadId } = startRun();
  expect(await read(threadId)).toMatchObject({ latestRunId: id, truncated: false, link: `/app/thread/${threadId}` });
  // Being able to read a thread of the project is not enough to stop it. This one was started
  // directly and not by a commission.
  expect(await tool("tarn_stop_thread", { threadId, expectedLatestRunId: id, reason: "Mine" })).toEqual([
    403,
    "This conversation did not commission that thread. You may read it but cannot steer or stop it.",
  ]);
  // The thread changed last comes first. The foreign thread and the turn's own internal one must
  // be missing, which the exact length of the array proves.
  expect(await tool("tarn_overview")).toMatchObject({
    projects: [{ id: project.id }],
    threads: [{ id: threadId }, { id: run.threadId }],
    truncated: false,
  });
  expect(await tool("tarn_fly")).toEqual([403, "Unknown Tarn tool."]);
  // Bad arguments keep their own 400 instead of turning into a 403 or 409. Both faults are told at
  // once: the blank markdown, and the unknown key loud, which belongs to the root.
  expect(await tool("tarn_reply", { markdown: " ", loud: true })).toEqual([
    400,
    expect.stringMatching(/^invalid request body — markdown: .*; \(root\): /),
  ]);
  expect(await other("local-tarn", { tool: "tarn_overview", args: {} })).toEqual([
    403,
    "Only a running Tarn coordinator turn may use this tool.",
  ]);
});

test("the device's turn reads its whole conversation page by page, and replies once", async () => {
  const { controller, topicId, tool } = await turnOfTarn({ onDevice: true });
  const author = { botSlug: "tarnwick" };
  // Adds 44 replies to the opening message, 45 posts in all, which pages of 20 split into 20, 20
  // and 5.
  for (let post = 1; post < 45; post++) controller.forum.reply({ topicId, body: `Post ${post}`, author });
  const pages: string[][] = [];
  let beforePostId: string | undefined;
  // The first round passes no beforePostId and gets the newest page. Each answer names the post to
  // go on from, and null ends the loop.
  do {
    const page = (await tool("tarn_read_conversation", { beforePostId })) as {
      posts: { body: string }[];
      nextBeforePostId: string | null;
    };
    pages.push(page.posts.map(({ body }) => body));
    beforePostId = page.nextBeforePostId ?? undefined;
  } while (beforePostId);
  expect(pages.map(({ length }) => length)).toEqual([20, 20, 5]);
  // Pages run from new to old, but posts within a page from old to new: the newest post ends the
  // first page and the opening one begins the last.
  expect([pages[0]!.at(-1), pages[2]![0]]).toEqual(["Post 44", "We need hats."]);
  expect(await tool("tarn_read_conversation", { postId: randomUUID() })).toEqual([
    403,
    "That post is not in this conversation.",
  ]);

  const replied = (await tool("tarn_reply", { markdown: "Which wool?" })) as object;
  // The same text from the same run returns the first post as a replay. A different text is posted
  // as a reply of its own, so the conversation ends with two posts and not three.
  expect(await tool("tarn_reply", { markdown: "Which wool?" })).toEqual({ ...replied, replay: true });
  expect(await tool("tarn_reply", { markdown: "Which colour?" })).toEqual({ postId: expect.any(String) });
  const posts = controller.forum.get(topicId, null).posts.map(({ body }) => body);
  expect(posts.slice(-2)).toEqual(["Which wool?", "Which colour?"]);
});
