/*
 * Runs the comment and wireframe operations against a temporary controller without a run side, so
 * the state side answers alone. `commented` builds a fresh project with two threads for each test,
 * and its helpers send requests through the operation table as parsed input. The second thread
 * supplies ids that exist but belong elsewhere.
 */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { LocalThreadComment } from "#ipc/comments.ts";
import { comments as requests } from "#ipc/comments.ts";
import { wireframes } from "#ipc/wireframes.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { commentOperations } from "./comments.ts";

/** A thread, and what a window can ask about its comments while no run side is there. */
async function commented() {
  const controller = await temporaryController();
  const project = await addProject(controller.database, await temporaryFolder());
  const start = { projectId: project.id, place: "directory", intent: { prompt: "Sell hats" } };
  // Array elements are awaited in order, so the second thread starts after the first. Both belong
  // to one project, which leaves the thread as the only difference in the tests on foreign ids.
  const [{ thread, firstRun }, other] = [
    await controller.startThread({ ...start, threadId: randomUUID() }),
    await controller.startThread({ ...start, threadId: randomUUID() }),
  ];
  // Parsing with the entry's own schema fills in defaults and turns schema failures into
  // rejections of this promise. The `null` stands for the run side that did not start.
  const ask = async (name: keyof typeof commentOperations, request: object) => {
    const { input, answer } = commentOperations[name];
    return answer(controller, input.parse(request) as never, null);
  };
  // A new `submissionId` on each call makes each call a new comment. `more` is spread last, so a
  // test can replace that id, the thread or any other field.
  const comment = async (body: string, more: object = {}) => {
    const request = { threadId: thread.id, submissionId: randomUUID(), authorName: "Ada", body, ...more };
    const answered = requests["threads.comment"].reply.parse(await ask("createComment", request));
    return answered.comment;
  };
  const list = async () => (await ask("listComments", { threadId: thread.id })) as { comments: LocalThreadComment[] };
  return { controller, comment, list, ask, firstRun, other };
}

test("comments are stored once, in order, and a reply to a reply hangs on the first one", async () => {
  const { comment, list, other } = await commented();
  const submissionId = randomUUID();
  // The spaces around the body are dropped before it is stored. That is why the next call, without
  // them and with the same `submissionId`, counts as a retry and gets the same comment back, while
  // another body under that id is refused.
  const root = await comment(" Why wool? ", { submissionId });
  expect(await comment("Why wool?", { submissionId })).toEqual(root);
  await expect(comment("Why silk?", { submissionId })).rejects.toThrow("already attached to a different comment");
  const reply = await comment("It is warm.", { parentCommentId: root.id });
  // The parent asked for is `reply`, but the one stored is `root`, so replies never nest deeper
  // than one level.
  const last = await comment("And soft.", { parentCommentId: reply.id });
  expect(last.metadata).toEqual({ parentCommentId: root.id });
  expect((await list()).comments.map(({ body }) => body)).toEqual(["Why wool?", "It is warm.", "And soft."]);
  await expect(comment("Lost", { parentCommentId: randomUUID() })).rejects.toThrow("no longer available");
  await expect(comment("Lost", { threadId: other.thread.id, parentCommentId: root.id })).rejects.toThrow();
});

test("a comment is pinned to its own thread only, and its picture is kept once", async () => {
  const { comment, controller, firstRun, other } = await commented();
  const at = { capturedAt: "2026-03-01T12:00:00Z" };
  // The offsets count from zero and the end is exclusive: in "Sell hats" the word "hats" takes up
  // 5 to 8, so `endOffset` is 9.
  const message = { ...at, kind: "message", role: "prompt", selectedText: "hats", startOffset: 5, endOffset: 9 };
  expect((await comment("Which?", { location: { ...message, runId: firstRun.id } })).metadata).toHaveProperty(
    "location",
  );
  // The first and last locations name a run of the other thread and a wireframe that does not
  // exist. The middle one names this thread's own run and is refused all the same, so a matching
  // `runId` is not enough for a contextual location.
  for (const location of [
    { ...message, runId: other.firstRun.id },
    { ...at, kind: "contextual", runId: firstRun.id },
    { ...at, kind: "wireframe", wireframeId: randomUUID(), x: 0, y: 0, viewportWidth: 1, viewportHeight: 1 },
  ])
    await expect(comment("Which?", { location })).rejects.toThrow("does not belong to this thread.");

  const preview = { ...at, kind: "preview", url: "http://127.0.0.1:3000/", selector: "button", text: "Buy" };
  const picture = Buffer.from([0xff, 0xd8, 0xff, 0xe0]);
  const location = { ...preview, screenshot: `data:image/jpeg;base64,${picture.toString("base64")}` };
  // Two comments with the same picture must end up with equal locations and a single row in
  // `artifacts`, whose key is also the file's path below the `artifacts` folder.
  const [first, second] = [await comment("Red?", { location }), await comment("Blue?", { location })];
  expect(first.metadata["location"]).toEqual(second.metadata["location"]);
  const stored = controller.database.sqlite.prepare("SELECT storage_key AS key FROM artifacts").all();
  expect(stored).toHaveLength(1);
  expect(await readFile(join(controller.database.dataDir, "artifacts", String(stored[0]!["key"])))).toEqual(picture);
  // The data URL declares a JPEG but carries the bytes of "text", so the refusal must come from
  // the content and not from the declared type.
  const text = { ...preview, screenshot: `data:image/jpeg;base64,${btoa("text")}` };
  await expect(comment("Red?", { location: text })).rejects.toThrow("Invalid JPEG screenshot.");
});

test("specialists are found by what was typed, and asked only with engines", async () => {
  const { ask, comment } = await commented();
  const find = async (search: object) =>
    requests["threads.mentionables"].reply.parse(await ask("listMentionables", search)).bots.map(({ slug }) => slug);
  expect(await find({ query: "rev", includeBots: true })).toEqual(["reviewer"]);
  // Even "?" finds specialists, and `limit` then keeps the first two.
  expect(await find({ query: "?", limit: 2, includeBots: true })).toEqual(["researcher", "designer"]);
  // The same "rev" that found the reviewer gives nothing here, because bots are left out unless
  // `includeBots` asks for them.
  expect(await find({ query: "rev" })).toEqual([]);
  await expect(comment("@writer hi", { mentionedBot: { slug: "writer" } })).rejects.toThrow("which did not start");
});

test("a wireframe has one id in its thread, to which its comments are pinned with their replies", async () => {
  const { ask, comment, controller, firstRun, other } = await commented();
  const share = async (source: string, threadId = firstRun.threadId) =>
    wireframes["wireframes.share"].reply.parse(await ask("shareWireframe", { threadId, source })).id;
  // The id depends on both thread and source: the same pair gives the same id again, while one
  // more space in the source or another thread gives a new one.
  const wireframeId = await share("<main></main>");
  expect(await share("<main></main>")).toBe(wireframeId);
  const others = [await share("<main> </main>"), await share("<main></main>", other.thread.id)];
  expect(new Set([wireframeId, ...others]).size).toBe(3);

  const at = {
    kind: "wireframe",
    capturedAt: "2026-03-01T12:00:00Z",
    x: 0.5,
    y: 1,
    viewportWidth: 9,
    viewportHeight: 9,
  };
  const [first, second] = [
    await comment("Bigger", { location: { ...at, wireframeId } }),
    await comment("Bolder", { location: { ...at, wireframeId } }),
  ];
  // Pinned to another wireframe of the same thread, this comment must be missing from the
  // annotations read below.
  await comment("Elsewhere", { location: { ...at, wireframeId: others[0] } });
  await comment("Why?", { parentCommentId: first.id });
  // The consultation is inserted straight into its store, since asking for one needs the run side.
  // Its parent is `first` and its trigger is `second`, which shows that the parent decides where
  // it appears: under "Bigger", while "Bolder" keeps no replies.
  const consultation = { runId: randomUUID(), threadId: firstRun.threadId, parentCommentId: first.id };
  controller.consultationReplies.insertConsultation({
    ...consultation,
    triggerCommentId: second.id,
    engineId: "bot:reviewer",
    handle: "review",
    label: "Reviewer",
  });
  const read = async (id: string) =>
    wireframes["wireframes.annotations"].reply.parse(await ask("wireframeAnnotations", { id })).annotations;
  // `toMatchObject` allows further fields in the objects but compares the length of arrays, so a
  // stray annotation or reply would fail here.
  expect(await read(wireframeId)).toMatchObject([
    {
      body: "Bigger",
      replies: [
        { body: "Why?", consultation: null },
        { consultation: { status: "thinking", kind: "bot", label: "Reviewer" } },
      ],
    },
    { body: "Bolder", replies: [] },
  ]);
  await expect(read(randomUUID())).rejects.toThrow("Wireframe not found.");
});
