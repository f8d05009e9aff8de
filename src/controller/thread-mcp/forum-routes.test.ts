/*
 * Runs the forum tools against a real controller with its storage, from posting and reading to
 * attaching files. `sharedForum` serves a thread, listens for posts and offers two helpers: `open`
 * writes a topic as the person, and `summon` also starts the turn of the specialist that the topic
 * names. The tests then call tools either as the thread's own run or as such a specialist, since
 * the two have different rights. Refusals come back as pairs of status and message.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { servedThread } from "#test/served-thread.ts";
import { addSwappedFolder } from "#test/swapped-folder.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/** The forum as the runs of a thread reach it, and specialists whose turns have begun. */
async function sharedForum(options: Parameters<typeof servedThread>[0] = {}) {
  // The options reach `servedThread` untouched; the tests of attachments use them to set the
  // project's folder.
  const served = await servedThread(options);
  const { controller, project } = served;
  const { database, forum, forumMentions, runs } = controller;
  const posted = vi.fn();
  // The spy hears of posts that go through the routes. Topics from `open` are written straight to
  // the forum and don't reach it, so the counts below start at zero even after `summon`.
  controller.onForumPosted(posted);
  const person = { userId: database.installationId };
  const open = (body: string) =>
    forum.createTopic({ projectId: project.id, title: "Hats", topicType: "question", body, author: person });
  return {
    ...served,
    posted,
    person,
    open,
    /** Begins the turn of the specialist that the body names. */
    async summon(body: string) {
      const { topicId, summons } = open(body);
      // The mention has to be claimed first, because starting the turn needs the time of the
      // claim.
      const turn = forumMentions.claim(summons.pending[0]!)!;
      const { targetBotSlug: slug } = turn;
      const start = { mentionId: turn.id, claimedAt: turn.claimedAt!, projectId: project.id, slug, prompt: "Answer" };
      const { runId } = (await controller.startForumTurn(start))!;
      // The run goes through "preparing" to "running", since the posting routes turn away a run
      // that isn't running.
      runs.transition(runId, "preparing");
      return { topicId, turn, ...(await served.agentOf(runs.transition(runId, "running"))) };
    },
  };
}

test("a specialist posts each text once, and whom it names is summoned", async () => {
  const { call, controller, posted, summon } = await sharedForum();
  const { topicId, turn, ...specialist } = await summon("@researcher wool or felt?");
  const markdown = "Wool. @writer, put that into a page.";
  const answer = await specialist.call("forum-reply", { markdown });
  expect(answer).toEqual({ status: "posted", topicId, postId: expect.any(String) });
  expect(posted).toHaveBeenCalledExactlyOnceWith(topicId, { pending: [expect.any(String)], notice: null });
  // The same text again gives back the first post's id, and listeners hear nothing new. An agent
  // may thus repeat a call whose answer it lost.
  expect(await specialist.call("forum-reply", { markdown })).toEqual(answer);
  expect(posted).toHaveBeenCalledOnce();
  // Different texts are posts of their own. With the first one these make three, and a fourth is
  // refused.
  for (const part of ["Felt, after all.", "See the table."])
    expect(await specialist.call("forum-reply", { markdown: part })).toMatchObject({ status: "posted" });
  expect(await specialist.call("forum-reply", { markdown: "And" })).toEqual([
    400,
    "This turn has already posted its reply.",
  ]);
  // The slice leaves out the opening post, which is the person's.
  expect(controller.forum.get(topicId, null).posts.slice(1)).toMatchObject(
    [markdown, "Felt, after all.", "See the table."].map((body) => ({
      body,
      author: { botSlug: "researcher" },
      sourceRunId: specialist.run.id,
    })),
  );
  // The turn counts as answered although it could still post after its first reply. The route
  // therefore has to accept both "running" and "answered".
  expect(controller.forumMentions.get(turn.id)).toMatchObject({ status: "answered" });

  expect(await call("forum-reply", { markdown })).toEqual([
    403,
    "Forum tools are only available to a summoned forum specialist.",
  ]);
  // Here the turn itself is settled as skipped, so the route answers 409. The same sentence came
  // with 400 above, where the forum refused one post too many.
  const late = await summon("@designer which colour?");
  controller.forumMentions.settle(late.turn.id, "skipped", "Too late");
  expect(await late.call("forum-reply", { markdown })).toEqual([409, "This turn has already posted its reply."]);
});

test("a run opens a topic, and reads those of its project as far as it asks to", async () => {
  const { call, controller, open, person, run } = await sharedForum();
  const opened = (await call("forum-create-topic", {
    title: "Wool\n\nand felt",
    body: "It itches.",
    topicType: "finding",
  })) as {
    topicId: string;
  };
  // Line breaks in a title are folded into one space, and the author is the fixed poster, not the
  // bot of the run.
  expect(controller.forum.get(opened.topicId, null)).toMatchObject({
    title: "Wool and felt",
    topicType: "finding",
    author: { botSlug: "tarnwick" },
    posts: [{ sourceRunId: run.id }],
  });

  // Together with the replies below this makes 20 posts of 3,000 characters, 60,000 in all and
  // more than one reading holds.
  const { topicId, postId } = open("x".repeat(3_000));
  for (let posts = 1; posts < 20; posts++) controller.forum.reply({ topicId, body: "x".repeat(3_000), author: person });
  // The id is in capitals and inside a link with a post's anchor, so the route has to find it and
  // write it small.
  const topic = `tarnwick:/app/forum/${topicId.toUpperCase()}#post-${postId}`;
  const read = async (more = {}) =>
    (await call("forum-read-topic", { topic, ...more })) as { posts: object[]; otherPostIds?: string[] };
  const page = await read();
  expect(page).toMatchObject({ topicId, title: "Hats", state: "open", link: `/app/forum/${topicId}`, truncated: true });
  // 13 posts make 39,000 characters, and a fourteenth would pass the limit of 40,000. They are the
  // first post and the latest 12, which leaves those at index 1 to 7 for `otherPostIds`.
  expect(page.posts).toHaveLength(13);
  const ids = controller.forum.get(topicId, null).posts.map(({ id }) => id);
  expect(page.otherPostIds).toEqual(ids.slice(1, 8));
  expect(page.posts.at(-1)).toMatchObject({ permalink: `/app/forum/${topicId}#post-${ids.at(-1)}` });
  expect(page.posts[0]).toMatchObject({ permalink: `/app/forum/${topicId}#post-${postId}`, isBot: false });
  // Half of 1,000 is the most for one post, so the first and the latest are cut to 500 each and
  // fill the room exactly.
  expect(await read({ maxChars: 1_000 })).toMatchObject({
    posts: [{ markdown: "x".repeat(500) }, { markdown: "x".repeat(500) }],
    truncated: true,
  });

  const long = open("x".repeat(10_000));
  const lengths = async (more = {}) => {
    const { posts, truncated } = (await call("forum-read-topic", { topic: long.topicId, ...more })) as {
      posts: { markdown: string }[];
      truncated: boolean;
    };
    return [posts.map(({ markdown }) => markdown.length), truncated];
  };
  // In a reading of the topic a post is cut at 4,000 characters. Asked for by its id, the same
  // post comes whole.
  expect(await lengths()).toEqual([[4_000], true]);
  expect(await lengths({ postId: long.postId })).toEqual([[10_000], false]);

  // A second project, whose topic the thread must not be able to read.
  const elsewhere = controller.projects.upsert(
    { root: "/farm", source: "folder", remoteHost: null },
    { dev: 2n, ino: 2n },
  );
  const foreign = controller.forum.createTopic({
    projectId: elsewhere.id,
    title: "Cows",
    topicType: "question",
    body: "Moo?",
    author: person,
  });
  expect(await read({ topic: foreign.topicId })).toEqual([404, "That topic is not in this space."]);
  // The topic is the thread's own here, but the post belongs to the other one.
  expect(await read({ postId: foreign.postId })).toEqual([404, "That post is not in this topic."]);
  expect(await read({ topic: "the one on cows" })).toEqual([
    400,
    "Pass a topic id, or the topic link from the discussion — it contains one.",
  ]);
  // Asking for too much fails in the schema and is not quietly lowered.
  expect(await read({ maxChars: 100_000 })).toEqual([400, expect.stringContaining("maxChars")]);
});

test("a thread opens no more than 20 topics within a day, and a specialist none", async () => {
  const { call, summon } = await sharedForum();
  const topic = { title: "Wool", body: "It itches." };
  const open = () => call("forum-create-topic", topic);
  for (let topics = 0; topics < 20; topics++) expect(await open()).toMatchObject({ status: "created" });
  expect(await open()).toEqual([429, expect.stringMatching(/^This thread has opened 20 topics within 24 hours\./)]);
  // The specialist is refused for what it is, not for a count: it has a thread of its own, which
  // has opened nothing.
  const specialist = await summon("@researcher wool or felt?");
  expect(await specialist.call("forum-create-topic", topic)).toEqual([
    403,
    "A specialist replies to the topic that called it.",
  ]);
});

test("a run that only answers opens topics, but has no specialist work", async () => {
  const { call, controller, posted, run } = await sharedForum();
  // Writes the mode straight to the database. The following calls act on it, so a run's mode is
  // not fixed when the thread is served.
  const setMode = (mode: string) =>
    controller.database.sqlite.prepare("UPDATE runs SET mode = ? WHERE id = ?").run(mode, run.id);
  const open = (body: string) => call("forum-create-topic", { title: "Wool", body });
  setMode("asking");
  // A handle between backticks is code and calls nobody, so even a run that only answers may write
  // it.
  expect(await open("Ask `@researcher` about wool.")).toMatchObject({ status: "created" });
  // Forgets the topic just opened, so that the next check speaks of the refused ones alone.
  posted.mockClear();
  // The second body hides a NUL character in the handle. Stored text loses it and would then name
  // the specialist, so the check must look at the text as stored.
  for (const body of ["@researcher, wool or felt?", "@rese\0archer, wool or felt?"])
    expect(await open(body)).toEqual([403, expect.stringContaining("may call no specialist")]);
  expect(posted).not.toHaveBeenCalled();
  setMode("implementing");
  expect(await open("@researcher, wool or felt?")).toMatchObject({ status: "created" });
  expect(posted).toHaveBeenCalledExactlyOnceWith(expect.any(String), { pending: [expect.any(String)], notice: null });
});

test("a file of the workspace goes to the forum by each of its names, and nothing from outside", async () => {
  const folder = await temporaryFolder();
  const { call, controller, run } = await sharedForum({ folder });
  // Until a workspace has been prepared there is nothing to resolve a path against.
  expect(await call("forum-attach-workspace-file", { path: "a.csv" })).toEqual([
    409,
    "This thread has no workspace yet.",
  ]);
  const { hostPath } = await controller.prepareWorkspace(run.threadId);
  await mkdir(join(hostPath, "shots"));
  await writeFile(join(hostPath, "shots/a.csv"), "hat,wool\n");
  await writeFile(join(hostPath, "notes.md"), "wool");
  await writeFile(join(hostPath, "empty.png"), "");
  // The secret lies in the project's folder, outside the thread's copy. The link made next is
  // inside the copy but leads to it.
  await writeFile(join(folder, "secret.txt"), "secret");
  await symlink(join(folder, "secret.txt"), join(hostPath, "link.txt"));

  // One file by three names: the path that the agent sees, a relative one, and one with a blank
  // and "./" in front.
  for (const path of ["/workspace/shots/a.csv", "shots/a.csv", " ./shots/a.csv"]) {
    const attached = (await call("forum-attach-workspace-file", { path })) as { id: string; markdown: string };
    expect(attached.markdown).toContain(`/api/forum/attachments/${attached.id}`);
    expect((await controller.forumAttachments.read(attached.id))?.bytes.toString()).toBe("hat,wool\n");
  }
  const outside = "The attachment must be inside this run workspace";
  // The workspace itself is refused like an outside path, as it is no file. The last three entries
  // pass that check and fail later, on type, on size and on being absent.
  const refusals = {
    "../secret.txt": outside,
    [join(folder, "secret.txt")]: outside,
    "/workspace": outside,
    "link.txt": outside,
    "notes.md": "Use an image, video, PDF, HTML, text, CSV, or JSON file",
    "empty.png": "Attachment must be a nonempty file up to 50 MB",
    "missing.png": "There is no file missing.png in your workspace.",
  };
  // The path stands beside the answer so that a failing comparison shows which one it was.
  for (const [path, message] of Object.entries(refusals))
    expect([path, await call("forum-attach-workspace-file", { path })]).toEqual([path, [400, message]]);
});

test("no file from outside goes to the forum while a program swaps a folder for a link", async () => {
  const { call, controller, run } = await sharedForum({ folder: await temporaryFolder() });
  await addSwappedFolder((await controller.prepareWorkspace(run.threadId)).hostPath);
  const texts = new Set<string | undefined>();
  // The swap races with the reading, so one try would prove little. Tries that end in a refusal
  // have no id and are passed over.
  for (let tries = 0; tries < 300; tries++) {
    const { id } = (await call("forum-attach-workspace-file", { path: "a/b/page.html" })) as { id?: string };
    if (id) texts.add((await controller.forumAttachments.read(id))?.bytes.toString());
  }
  // Exactly this one text means both that some tries succeeded and that none of them read the file
  // outside.
  expect([...texts]).toEqual(["needle inside"]);
});
