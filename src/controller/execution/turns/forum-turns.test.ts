/*
 * Runs ForumTurns against a temporary controller and its database, with a scripted function in
 * place of the specialists' real runs. A question posted through the harness reaches posted, which
 * dispatches a round; the round starts a run, and the accepted-run listener moves it to running
 * and looks up what that specialist should do. Unless the script lets it hang, the run is then
 * ended and another dispatch settles its turn. Tests wait until the topic waits on nobody, then
 * compare the posts, the turns' states and the runs begun, so the order in which runs are
 * collected matters.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { Run } from "../../storage/runs/run.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import { ForumTurns } from "./forum-turns.ts";

/**
 * reply is posted to the topic while the run is still going, whereas final is only the run's last
 * message, which settling may salvage. With hangs the run stays running until the test ends it.
 */
type Turn = { reply?: string; final?: string; status?: "done" | "error" | "cancelled"; message?: string; hangs?: true };

/** A forum whose specialists take their turns as the test says. */
async function forumWith(turnOf: (slug: string, prompt: string) => Turn, { model = true } = {}) {
  const controller = await temporaryController();
  const { forum, forumMentions, runs, settings } = controller;
  const { id: projectId } = await addProject(controller.database, await temporaryFolder());
  // With no default set, the last manual choice is what the turns run on; without either, no turn
  // can start.
  const choice = { kind: "model", engineId: "codex:gpt" };
  if (model)
    settings.set("conversation-preferences", { defaultModelSelection: null, lastManualModelSelection: choice });
  const bus = createSqliteRunBus(controller.database);
  const log = vi.fn();
  const build = () => new ForumTurns({ controller, bus, log });
  let turns = build();
  // The closure reads turns at each call, so posts made after a restart go to the new instance.
  controller.onForumPosted((topicId, summons) => turns.posted(topicId, summons));

  const begun: Run[] = [];
  const end = async (run: Run, { final: words = "", message, reply, status = "done" }: Turn) => {
    const { topicId } = forumMentions.byRun(run.id)!;
    const author = { botSlug: run.botSlug! };
    // The reply goes out before the run ends, since a round treats an ended run whose turn is
    // still running as one without an answer.
    if (reply)
      controller.afterForumPost(topicId, forum.reply({ topicId, body: reply, author, sourceRunId: run.id }).summons);
    const result = { finalMessage: words };
    // The event has to be on the bus before the transition: once the run has ended, settling reads
    // the final message from there.
    await bus.publish(run.id, { kind: "done", data: { result } } as unknown as TarnEvent);
    runs.transition(run.id, status, message);
    return turns.dispatch();
  };
  controller.onRunAccepted((threadId) => {
    const run = runs.listAllForThread(threadId)[0]!;
    begun.push(run);
    runs.transition(run.id, "preparing");
    runs.transition(run.id, "running");
    const turn = turnOf(run.botSlug!, run.intent.prompt);
    // Nothing waits for end here, so its failure or delay shows only through what the tests poll
    // for.
    if (!turn.hangs) void end(run, turn);
  });
  return {
    controller,
    log,
    begun,
    end,
    restart() {
      turns = build();
      return turns.recover();
    },
    async ask(body: string) {
      const { topicId } = await controller.createForumTopic({ projectId, title: "Hats", topicType: "question", body });
      return topicId;
    },
    /** What was posted after the question, once nobody is waited for. */
    async replies(topicId: string) {
      // Turns finish in the background, so this polls; the first post, the question itself, is
      // then left out.
      await vi.waitFor(() => expect(controller.forumWaitingOn(topicId)).toEqual([]));
      return forum
        .get(topicId, null)
        .posts.slice(1)
        .map(({ author, body }) => `${author.botSlug}: ${body}`);
    },
    turns: (topicId: string) => forumMentions.forTopic(topicId).map(({ status, detail }) => [status, detail]),
  };
}

test("each specialist that a post names answers once, on the model that the person chose", async () => {
  const { ask, begun, replies } = await forumWith((slug, prompt) => ({ reply: `${slug}: ${prompt.split("\n")[0]}` }));
  const topicId = await ask("@researcher @writer @nobody wool or felt?");
  expect(await replies(topicId)).toEqual([
    "researcher: researcher: Researcher turn — “Hats”",
    "writer: writer: Writer turn — “Hats”",
  ]);
  expect(begun).toMatchObject(Array(2).fill({ intent: { engineId: "codex:gpt", mode: "asking" } }));
});

test("a specialist gets the files of the post that it answers", async () => {
  const { ask, begun, controller, replies } = await forumWith(() => ({ reply: "Wool." }));
  const projectId = controller.projects.list()[0]!.id;
  const upload = (filename: string, mediaType: string, content: string) =>
    controller.forumAttachments.upload({ projectId, filename, mediaType, bytes: Buffer.from(content), userId: null });
  const prices = await upload("prices.csv", "text/csv", "hat,9");
  const film = await upload("film.mp4", "video/mp4", "\0\0\0\x18ftypmp42");
  // Both files are linked in the post, but only the five bytes of "hat,9" are expected to reach
  // the run.
  await replies(await ask(`@researcher wool or felt?\n\n${film.markdown}\n${prices.markdown}`));
  expect(controller.attachments.summaries([begun[0]!.id]).get(begun[0]!.id)).toMatchObject([
    { filename: "prices.csv", mediaType: "text/csv", byteSize: 5 },
  ]);
});

test("specialists that summon each other come to an end, and the topic is told", async () => {
  // Researcher and writer keep summoning each other until a prompt contains the person's "Felt it
  // is", so only the limit can end the first exchange.
  const { ask, begun, controller, replies } = await forumWith((slug, prompt) => ({
    reply: prompt.includes("Felt it is")
      ? "Felt."
      : slug === "writer"
        ? "@researcher, is that so?"
        : "@writer, what do you say?",
  }));
  const topicId = await ask("@researcher wool or felt?");
  const told = await replies(topicId);
  expect(begun.length).toBeLessThan(7);
  expect(told.filter((post) => post.startsWith("project_lead: **Holding here.**\n\n"))).toHaveLength(1);

  const before = begun.length;
  await controller.replyForumTopic({ topicId, body: "Felt it is. Go on." });
  expect((await replies(topicId)).at(-1)).toMatch(/: Felt\.$/);
  // The prompt is cut before the topic's posts, so the match proves that the person's words are in
  // the request itself and not just in the history. They follow the held request of the other
  // specialist.
  const asked = begun[before]!.intent.prompt.split("## The topic so far")[0];
  expect(asked).toMatch(/@(writer|researcher), .+\n\n.+ has written since, which comes first:\n\nFelt it is\. Go on\./);
});

/**
 * One character below the 120 that salvaging asks for: with one more x the text is published, as
 * it stands it counts as a remark.
 */
const remark = "x".repeat(119);
test.each<[string, Turn, unknown[], string]>([
  [
    "an answer that was not posted",
    { final: `${remark}x` },
    ["answered", "salvaged from the turn transcript"],
    `researcher: ${remark}x\n\n---\n\n_Recovered`,
  ],
  [
    "a remark",
    { final: remark },
    ["skipped", "The run finished without posting a reply, and left nothing worth publishing."],
    "project_lead: **Researcher gave no answer.** The run finished",
  ],
  [
    "a failure",
    { status: "error", message: "Ask @writer to pay.", final: `I'll look, @designer. ${remark}` },
    ["failed", "Run error."],
    "project_lead: **Researcher gave no answer.** Ask @\u2060writer to pay.",
  ],
  ["a failure after its reply", { status: "error", reply: "Wool." }, ["answered", null], "researcher: Wool."],
])("a turn that ends with %s is settled", async (_, turn, settled, told) => {
  const { ask, begun, replies, turns } = await forumWith(() => turn);
  const topicId = await ask("@researcher wool or felt?");
  expect(await replies(topicId)).toEqual([expect.stringContaining(told)]);
  expect(turns(topicId)).toEqual([settled]);
  expect(begun).toHaveLength(1);
});

test("without a model the topic is told what to do", async () => {
  const { ask, begun, replies, turns } = await forumWith(() => ({}), { model: false });
  const topicId = await ask("@researcher wool or felt?");
  expect(await replies(topicId)).toEqual([
    expect.stringContaining("pick a default model in Settings → Thread defaults."),
  ]);
  // The turn is given up before any run is requested, so it fails while begun stays empty.
  expect(turns(topicId)).toEqual([["failed", expect.stringContaining("No model to run this turn on yet")]]);
  expect(begun).toEqual([]);
});

test("a restart repeats no turn and loses none", async () => {
  const { ask, begun, controller, end, replies, restart } = await forumWith(() => ({ hangs: true }));
  const topicId = await ask("@researcher @writer wool or felt?");
  await vi.waitFor(() => expect(begun).toHaveLength(2));
  // As a crash leaves them: a run that ended unseen, one at work, and a turn that was claimed and never began.
  controller.runs.transition(begun[0]!.id, "cancelled");
  // Written straight to the forum and not through ask, so that the test can take the claim before
  // a round does.
  const { topicId: other } = controller.forum.createTopic({
    projectId: controller.forum.topicProject(topicId)!,
    title: "Shoes",
    topicType: "question",
    body: "@designer which colour?",
    author: { userId: randomUUID() },
  });
  // A claimed turn can't be claimed again, so it would stay stuck if recover did not release the
  // claim first.
  controller.forumMentions.claim(controller.forumMentions.forTopic(other)[0]!.id);
  await restart();
  expect(begun.map(({ botSlug }) => botSlug)).toEqual(["researcher", "writer", "designer"]);
  expect(controller.forumWaitingOn(topicId)).toMatchObject([{ botSlug: "writer", working: true }]);
  await end(begun[1]!, { reply: "Wool." });
  // The cancelled researcher leaves no post: that turn fails silently, as the person stopped it.
  expect(await replies(topicId)).toEqual(["writer: Wool."]);
});

test("a turn that the application's own end cut short begins anew once", async () => {
  const { ask, begun, controller, end, replies, restart } = await forumWith(() => ({ hangs: true }));
  const topicId = await ask("@researcher @writer wool or felt?");
  await vi.waitFor(() => expect(begun).toHaveLength(2));
  // The end cause "quit" is what makes settling repeat the turn; an ordinary error would end it at
  // once.
  const quit = (run: Run) =>
    controller.runs.transition(run.id, "error", "Tarnwick quit before this run finished.", undefined, "quit");
  for (const run of begun) quit(run);
  await restart();
  // The first two runs are the ones cut short, the next two their repeats.
  const [, , researcher, writer] = begun;
  await end(researcher!, { reply: "Wool." });
  // The writer's turn already carries the note of its first cut, so this second one ends it with a
  // notice and begun stays at four.
  quit(writer!);
  await restart();
  expect(begun).toHaveLength(4);
  expect(await replies(topicId)).toEqual([
    "researcher: Wool.",
    expect.stringContaining("**Writer gave no answer.** Tarnwick closed twice before the answer was there."),
  ]);
});
