/*
 * Plays a scripted model against a real controller, to see Tarn take one order from planning to
 * reviewed work with a crash in between. The model answers by what it finds in each request: a
 * briefing of Tarn takes the next step of that turn's script, and a worker's prompt takes the next
 * step of that worker. One promise, resolved after the second start, holds back the answers that
 * must not come before the crash. The test then answers the worker's question as the person would,
 * and waits for both reviews, the updates and the commit.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import type { LocalForumTopicReply } from "#ipc/forum.ts";
import type { TarnContext, TarnOverview, TarnTeam } from "#ipc/tarn.ts";
import { parseCatalogDocument } from "#lib/ai-models/catalog-rules.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest, ModelStep } from "#test/model-server.ts";
import { createRepository, runGit } from "#test/repository.ts";

/**
 * `write` and `ask` are the names under which this engine offers its tools for writing a file and
 * for asking the person. With `onDevice`, Tarn is addressed without a project.
 */
type Engine = { engineId: string; write: string; ask: string; onDevice?: true };
const ENGINES: Record<string, Engine> = {
  "Codex in a project": { engineId: "codex:gpt-5.5", write: "workspace_write", ask: "request_user_input" },
  "Claude Code on the device": { engineId: "claude-code:sonnet", write: "Write", ask: "AskUser", onDevice: true },
};
/**
 * A function, since the scripts are put together before the controller has given the project its
 * id.
 */
type Step = (projectId: string) => ModelStep;

/**
 * Gives one provider's part of a catalog document. The parts are spread into one object below, so
 * two calls for the same provider would leave just the later one.
 */
const priced = (provider: string, ids: string[]) => {
  const models = ids.map((id) => [id, { id, name: id, tool_call: true, cost: { input: 1, output: 1 } }]);
  return { [provider]: { models: Object.fromEntries(models) } };
};
const PRICES = {
  version: 3,
  engine: "api",
  fetchedAt: new Date().toISOString(),
  ...parseCatalogDocument({
    ...priced("openai", ["gpt-5.5", "gpt-6-luna"]),
    ...priced("anthropic", ["claude-sonnet-5", "claude-haiku-5"]),
  }),
};

const QUESTION = "Worker question";
/**
 * Serves twice: a text that contains it counts as a briefing, and what follows it on the same line
 * is parsed as JSON. It has to match the real briefing to the last space.
 */
const WORK = "Current work (bounded; tarn_overview reads the latest state): ";
/**
 * Takes two requests of the model: one for the reply tool, and one for the plain text without
 * tools that ends the turn.
 */
const say = (markdown: string): Step[] => [
  () => ({ tools: [{ tool: "tarn_reply", input: { markdown } }] }),
  () => ({ text: "Done." }),
];
/**
 * The wool is the request key as well, so the two orders of one step stay apart. With a single
 * criterion, the worker reports ordinal 1 and the check asks about "Criterion 1 of 1".
 */
const commission = (projectId: string, wool: string) => ({
  tool: "tarn_start_thread",
  input: {
    projectId,
    title: `A hat of ${wool}`,
    prompt: `Knit a hat of ${wool}.`,
    mode: "implementing",
    requestKey: wool,
    acceptanceCriteria: [{ text: `${wool}.txt is there`, checkKind: "artifact" }],
  },
});

/** The prompt of a turn of Tarn, out of a request in any protocol. */
function briefingIn(body: unknown): string | undefined {
  // The whole text is handed back, not just the line found. Objects and arrays are searched in
  // depth through their values, so the place of the prompt in a protocol doesn't matter.
  if (typeof body === "string") return body.includes(WORK) ? body : undefined;
  if (typeof body !== "object" || body === null) return undefined;
  return Object.values(body)
    .map(briefingIn)
    .find((text) => text !== undefined);
}

/** Reads and closes every work that is there to review, and tells of it. */
function review(briefing: string): Step[] {
  // The line has to begin with the words, while `briefingIn` is content to find them anywhere in
  // the text.
  const work = briefing.split("\n").find((line) => line.startsWith(WORK))!;
  const { topics } = JSON.parse(work.slice(WORK.length)) as TarnOverview;
  // The run id that the briefing showed goes back with the review as the one expected.
  const ready = topics
    .flatMap((topic) => topic.work.workstreams)
    .filter(({ status }) => status === "ready_for_review")
    .map(({ latestRunId: expectedLatestRunId, threadId }) => ({ threadId, expectedLatestRunId }));
  // Two workers may be ready in one briefing. The first turn then says "Finished: 2." and the turn
  // for the other update finds nothing left, so it must still reply.
  if (ready.length === 0) return say("Finished: 0.");
  const close = { action: "resolve", reason: "The hat is there." };
  return [
    () => ({ tools: ready.map(({ threadId }) => ({ tool: "tarn_read_thread", input: { threadId } })) }),
    () => ({ tools: ready.map((worker) => ({ tool: "tarn_review_thread", input: { ...worker, ...close } })) }),
    ...say(`Finished: ${ready.length}.`),
  ];
}

/** A model that has two hats made, of which one needs the person's word, and looks at each when it is there. */
function hatMaker({ ask, write }: Engine, projectId: () => string, restarted: Promise<void>) {
  // Keyed by the full briefing, because the later requests of a turn carry it again. That is how a
  // request finds the script its turn has begun.
  const turns = new Map<string, Step[]>();
  const worker = (wool: string): ModelStep[] => [
    { tools: [{ tool: write, input: { path: `${wool}.txt`, content: "A hat" } }] },
    { tools: [{ tool: "report_goal_progress", input: { criteria: [{ ordinal: 1, done: true }] } }] },
    { text: `The hat of ${wool} is made.` },
  ];
  const question = { tools: [{ tool: ask, input: { prompt: "Which colour?" } }] };
  // The words are the prompts that `commission` gives. Each list is used up from the front, so the
  // felt worker asks first and writes only at its next request.
  const workers: [words: string, steps: ModelStep[]][] = [
    ["Knit a hat of felt", [question, ...worker("felt")]],
    // Not before the question, of which a turn is to hear by itself.
    ["Knit a hat of silk", worker("silk").map((step) => ({ ...step, until: restarted }))],
  ];
  // The order of the checks matters. Tarn's own requests hold the prompts it gave to its workers,
  // so looking for those words first would hand a worker's step to Tarn.
  return ({ body }: ModelRequest): ModelStep | undefined => {
    const asked = JSON.stringify(body);
    const briefing = briefingIn(body);
    if (briefing) {
      // What agents wrote is quoted.
      const [, event = ""] = /^Current event .*\n(?:> )?(.*)/m.exec(briefing)!;
      // Only the first request of a turn chooses a script. Choosing again would start at the first
      // step each time, and the turn would not end.
      if (!turns.has(briefing)) turns.set(briefing, stepsFor(event, briefing));
      const step = turns.get(briefing)!.shift()?.(projectId());
      // Holds the turn about the question until after the crash. A used-up script gives undefined,
      // which is passed on as it is.
      return step && { ...step, ...(event.startsWith(QUESTION) && { until: restarted }) };
    }
    if (asked.includes("Write one git commit message")) return { text: "feat: sell hats" };
    if (asked.includes("Criterion 1 of 1"))
      return { text: "STRATEGY: source-verifiable\nVERDICT: proven\n\nThe file is there." };
    return workers.find(([words]) => asked.includes(words))?.[1].shift();
  };
}

/**
 * What is neither a question nor an update counts as the person's order, and both threads are
 * started in one step.
 */
function stepsFor(event: string, briefing: string): Step[] {
  if (event.startsWith(QUESTION)) return say("One question: which colour? Answer it in the thread.");
  if (event.startsWith("Worker update")) return review(briefing);
  return [
    () => ({ tools: [{ tool: "tarn_overview", input: {} }] }),
    (projectId) => ({ tools: [commission(projectId, "felt"), commission(projectId, "silk")] }),
    ...say("Two threads make one hat each."),
  ];
}

describeWith(["Codex and Claude Code", "a Docker engine"], "Tarn", () => {
  test.each(Object.entries(ENGINES))(
    "has work done by %s: it plans, starts threads, brings their questions, reviews and reports, also over a crash",
    async (_, engine) => {
      let projectId = "";
      const restarted = Promise.withResolvers<void>();
      const { dataDir, folder, server, start, ...first } = await controllerWithAgents(
        hatMaker(engine, () => projectId, restarted.promise),
      );
      // Has to be set before the script reaches the step that starts threads, which reads it
      // through the function given above.
      projectId = first.projectId;
      // Tarn spends nothing while it can't tell what that costs.
      await first.controller.request("setSetting", {
        key: "pricing.modelCatalog",
        value: JSON.parse(JSON.stringify(PRICES)),
      });
      await first.controller.kill();
      let controller = await start();
      // Reads the variable when the test is over, so it kills the controller that runs by then and
      // not the one that crashed.
      onTestFinished(async () => {
        await controller.kill();
        await removeContainersOf(dataDir);
      });
      await createRepository(folder, { "shoes.txt": "leather\n" });
      const scope = engine.onDevice ? {} : { projectId };
      const defaultModelSelection = { kind: "model", engineId: engine.engineId };
      await controller.request("setSetting", { key: "conversation-preferences", value: { defaultModelSelection } });
      await controller.request("enableTarn", scope);
      const message = { ...scope, requestId: randomUUID(), body: "Sell a hat of felt and one of silk." };
      const { topicId } = await controller.request<{ topicId: string }>("sendToTarn", message);
      const posts = async () => {
        const { posts } = await controller.request<LocalForumTopicReply>("getForumTopic", { topicId });
        return posts.map(({ author, body }) => `${author.botSlug ?? "person"}: ${body}`);
      };
      // The quote mark and the line start tell the event itself from other mentions of the
      // question.
      const isTurnAboutQuestion = ({ body }: ModelRequest) => briefingIn(body)?.includes(`\n> ${QUESTION}`);
      // By now the request is with the model and its answer is held, so the kill falls into the
      // middle of that turn.
      await expect.poll(() => server.prompts.some(isTurnAboutQuestion)).toBe(true);
      await controller.kill();
      controller = await start();
      // Lets go of the question's turn and of the silk worker. Done before the kill, it could let
      // the turn end without a crash.
      restarted.resolve();
      await expect.poll(posts).toContain("project_lead: One question: which colour? Answer it in the thread.");
      expect(await posts()).toContain("project_lead: Two threads make one hat each.");

      const { workers } = await controller.request<TarnTeam>("tarnTeam", scope);
      const { id: threadId } = workers.find(({ attention }) => attention?.kind === "question")!;
      const { topics } = await controller.request<TarnOverview>("tarnOverview", scope);
      const asking = topics[0]!.work.workstreams.find((worker) => worker.threadId === threadId)!;
      const runId = asking.latestRunId!;
      const conversation = new Conversation(controller, threadId);
      conversation.follow(runId);
      // While the event is missing, reading its data throws, and `waitFor` tries again.
      const token = await vi.waitFor(
        () => conversation.events(runId).find((event) => event.kind === "question.ask")!.data.token,
      );
      await controller.request("answerRun", { runId, answer: { token, decision: "answer", text: "Crimson" } });

      const reviews = async () =>
        (await controller.request<TarnTeam>("tarnTeam", scope)).workers.map(({ reviewState }) => reviewState);
      await expect.poll(reviews).toEqual(["resolved", "resolved"]);
      // Without this wait, the posts read below could lack the last reply.
      await expect.poll(async () => (await controller.request<TarnContext>("tarnContext", scope)).working).toBe(false);
      const updates = async () => (await posts()).filter((post) => post.startsWith("tarnwick: Worker update: ")).length;
      await expect.poll(updates).toBe(2);
      const told = await posts();
      expect(told).toContainEqual(expect.stringMatching(/^project_lead: Finished: [12]\.$/));
      // The order and the two replies checked above are among the four. A reply posted twice over
      // the crash would make it five.
      expect(told.filter((post) => !/: (Worker update|Finished): /.test(post))).toHaveLength(4);
      const files = () => runGit(folder, "log", "--all", "--name-only", "--format=");
      // The empty format leaves just file names, and `--all` finds the commit on whichever branch
      // it lies.
      await expect.poll(async () => (await files()).split("\n").sort().join(" ")).toContain("felt.txt");
      expect(await controller.request("tarnContext", scope)).toMatchObject({ lastError: null });
    },
  );
});
