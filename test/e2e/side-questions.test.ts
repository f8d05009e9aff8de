/*
 * Puts a controller with agents in front of a scripted model and checks what may happen beside a
 * thread's main run: a question, its follow-up, and a comment that mentions somebody. The script
 * picks its answer by words found in the request, so the wording of the prompts steers the tests.
 * Threads are begun with a request to the controller, and a Conversation follows the runs until
 * they end. Where two things must overlap, the script holds an answer back behind a promise until
 * the test lets go of it.
 */
import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { LocalThreadComment } from "#ipc/comments.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { endGroup } from "#test/end-group.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest, ModelStep } from "#test/model-server.ts";

/**
 * Object.entries turns this into the rows of test.each: the key fills the test's title, the value
 * is sent as engineId.
 */
const ENGINES = {
  Codex: "codex:gpt-5.5",
  "Claude Code": "claude-code:sonnet",
  Ollama: "api:custom-openai/scripted",
};

/** What was asked of the model last, in the words that each case looks for. */
const asks = ({ body }: ModelRequest, words: string) => JSON.stringify(body).includes(words);

describeWith("Codex and Claude Code", "beside a run at work", () => {
  test.each(Object.entries(ENGINES))("%s answers a question, and hands guidance to the run", async (_, engineId) => {
    const answered = Promise.withResolvers<void>();
    // The order of the cases matters, because a request can repeat earlier turns. The request
    // after the tool call holds "Is it warm?" as well as "Guidance queued"; were the question
    // looked for first, the model would call the tool again and again.
    const script = (request: ModelRequest): ModelStep => {
      if (asks(request, "Which wool?")) return { text: "Merino." };
      if (asks(request, "Guidance queued")) return { text: "I told it." };
      if (asks(request, "Is it warm?"))
        return { tools: [{ tool: "send_to_main_thread", input: { message: "Use wool." } }] };
      if (asks(request, "Use wool.")) return { text: "Hats of wool." };
      // The main run's first request matches none of the words above, so it waits here and keeps
      // the run at work while the question is asked.
      return { until: answered.promise, text: "Hats." };
    };
    const { controller, projectId, server } = await controllerWithAgents(script);
    const conversation = new Conversation(controller);
    const { threadId } = conversation;
    const start = { threadId, projectId, place: "directory", intent: { prompt: "Make hats", engineId } };
    const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
    conversation.follow(firstRun.id);
    // The question must come while the run waits for the model, so the run's request has to arrive
    // there first.
    await expect.poll(() => server.prompts.length).toBe(1);

    const question = randomUUID();
    await controller.request("contextualAsk", { threadId, runId: question, prompt: "Is it warm?" });
    await conversation.ended(question);
    expect(await conversation.endOf(question)).toEqual(["done", null, "I told it."]);
    const followup = randomUUID();
    const more = { runId: followup, prompt: "Which wool?", contextualFollowupOfRunId: question };
    await controller.request("contextualAsk", { threadId, ...more });
    await conversation.ended(followup);
    // The follow-up's request carries the first answer, which shows that it continues that
    // exchange and does not begin a blank one.
    expect(asks(server.prompts.at(-1)!, "I told it.")).toBe(true);

    expect(await controller.request("getRun", { runId: firstRun.id })).toMatchObject({ status: "running" });
    // The held step now ends with "Hats.". The guidance then reaches the model in another request,
    // which matches "Use wool.", so the run's last words are "Hats of wool.".
    answered.resolve();
    await conversation.ended(firstRun.id);
    expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "Hats of wool."]);
  });

  test("a machine that dies while Claude Code answers leaves nothing of it among the person's own sessions", async () => {
    // Nothing resolves this promise, so the answer is still under way when the processes are
    // killed.
    const answering = Promise.withResolvers<void>();
    const { controller, dataDir, home, projectId, server, start } = await controllerWithAgents((request) =>
      asks(request, "Is it warm?") ? { until: answering.promise, text: "Yes." } : { text: "Hats." },
    );
    const conversation = new Conversation(controller);
    const { threadId } = conversation;
    const intent = { prompt: "Make hats", engineId: ENGINES["Claude Code"] };
    const begin = { threadId, projectId, place: "directory", intent };
    const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", begin);
    conversation.follow(firstRun.id);
    await conversation.ended(firstRun.id);
    const runId = randomUUID();
    await controller.request("contextualAsk", { threadId, runId, prompt: "Is it warm?" });
    await expect.poll(() => asks(server.prompts.at(-1)!, "Is it warm?")).toBe(true);
    // Lists what carries the question's run id in its path, both in the application's own session
    // folder and in the one under the person's home.
    const left = () =>
      [join(dataDir, "claude-sessions"), join(home, ".claude/projects")].flatMap((folder) =>
        readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((path) => path.includes(runId)),
      );
    // A session file has to exist before the kill; otherwise the empty list at the end would prove
    // nothing.
    await expect.poll(() => left().some((path) => path.endsWith(".jsonl"))).toBe(true);
    // The engine's process id is read from the run's record, so that its process group can be
    // ended besides the controller, as both would go with the machine.
    const { pid } = JSON.parse(readFileSync(join(dataDir, "engine-runs", runId, "meta.json"), "utf8"));
    await controller.kill();
    endGroup(pid);

    await start();
    // The cleaning belongs to the next start and may still be going on when start() returns, hence
    // the poll.
    await expect.poll(left).toEqual([]);
  });

  const sonnet = { mentionedModel: { engineId: ENGINES["Claude Code"], handle: "sonnet" } };
  // The columns are the title, the comment's text, the mention sent with it, words that the model
  // must have been told, and the reply expected. The first pattern refuses "Writer" as the author,
  // so a specialist cannot pass for the model.
  test.each([
    ["a model", "@sonnet wool?", sonnet, "You were explicitly @mentioned", /^(?!Writer).+: Wool is warmer\.$/],
    [
      "a specialist",
      "@writer wool?",
      { mentionedBot: { slug: "writer" } },
      "You are the Writer",
      /^Writer: Wool is warmer\.$/,
    ],
  ])("%s that a comment mentions replies to it, where it was pinned", async (_, body, mention, told, reply) => {
    const { controller, projectId } = await controllerWithAgents((request) => ({
      text: asks(request, "Comment to answer:") && asks(request, told) ? "Wool is warmer." : "Hats.",
    }));
    const conversation = new Conversation(controller);
    const { threadId } = conversation;
    const intent = { prompt: "Make hats", engineId: ENGINES.Ollama };
    const start = { threadId, projectId, place: "directory", intent };
    const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
    // The offsets count characters of "Make hats", with the end left out: 5 to 9 is "hats".
    const selection = { role: "prompt", selectedText: "hats", startOffset: 5, endOffset: 9 };
    const location = { kind: "message", capturedAt: "2027-01-01T10:00:00Z", runId: firstRun.id, ...selection };
    const comment = { threadId, submissionId: randomUUID(), authorName: "Ada", body, location, ...mention };
    // A busy machine may not have heard from the agent yet.
    await vi.waitFor(() => controller.request("createComment", comment));
    const chain = async () => {
      const { comments } = await controller.request<{ comments: LocalThreadComment[] }>("listComments", { threadId });
      return comments.map(({ authorName, body, metadata }) => [`${authorName}: ${body}`, metadata["parentCommentId"]]);
    };
    // The reply names the comment's submissionId as its parent, which ties it to the place of the
    // comment. The whole list is compared, so a second reply would fail the test.
    await expect.poll(chain).toEqual([
      [`Ada: ${body}`, undefined],
      [expect.stringMatching(reply), comment.submissionId],
    ]);
  });
});
