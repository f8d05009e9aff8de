/*
 * Checks that the small model, which titles threads and sums them up, stays out of the way of the
 * runs themselves. withSmallModel starts a controller whose script sends side requests and
 * summaries to functions of the test, selects the classifier and finishes a first run; ask then
 * sends further prompts. Some tests stop the controller and start it again on the same data, to
 * see which unfinished work is taken up. The last one does without these helpers and goes through
 * the application's window, with a model that never answers side requests.
 */
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import { startApplication } from "#test/application.ts";
import type { RunningController } from "#test/controller.ts";
import { controllerWithAgents, isAside, isSummary } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { addEarlierRuns } from "#test/earlier-runs.ts";
import { sendFirstPrompt } from "#test/first-prompt.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest, ModelStep } from "#test/model-server.ts";
import { modelServer } from "#test/model-server.ts";
import { realAgents } from "#test/real-agents.ts";
import { selectText } from "#test/select-text.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const OLLAMA = "api:custom-openai/scripted";
/**
 * The promise never settles, so a request that gets this step stays open until one side goes away.
 */
const SILENCE: ModelStep = { until: new Promise(() => {}) };
/**
 * Sent to the controller as JSON text, the form in which the classifier's answer is understood.
 * Its title differs from the prompt "Knit hats", so the thread's title tells whether the answer
 * was taken.
 */
const CLASSIFIED = { intent: "implementing", title: "Hats for the winter", modifies: ["code"], taskSize: "small" };

/** The small models that leave the application alone. */
const FAILING: Record<string, ModelStep> = {
  "never answers": SILENCE,
  fails: { error: { status: 500 } },
  "breaks off": { error: {} },
  "answers nonsense": { text: "Sorry?" },
};

async function titleOf(controller: RunningController, threadId: string): Promise<string | undefined> {
  const threads = await controller.request<LocalThreadSummary[]>("listThreads");
  // Gives undefined for a thread that is not listed, which a poll simply tries again.
  return threads.find(({ id }) => id === threadId)?.title;
}

/** Sends a prompt and waits for its answer. With a project it begins the thread. */
async function ask(conversation: Conversation, prompt: string, projectId?: string): Promise<void> {
  const { controller, threadId } = conversation;
  const intent = { prompt, engineId: OLLAMA };
  // For a later prompt the caller chooses the run's id. When a thread begins, the controller names
  // the first run and this value is replaced.
  let runId: string = randomUUID();
  if (projectId) {
    const start = { threadId, projectId, place: "directory", intent };
    ({ id: runId } = (await controller.request<{ firstRun: { id: string } }>("startThread", start)).firstRun);
  } else await controller.request("submitRun", { runId, threadId, intent });
  conversation.follow(runId);
  await conversation.ended(runId);
  // The expected answer is fixed, so ask fits only a script that answers prompts with "There are
  // hats.".
  expect(await conversation.endOf(runId)).toEqual(["done", null, "There are hats."]);
}

/** A thread whose first run is done, beside a small model that may still be at it. */
async function withSmallModel({
  classifies,
  sums = () => SILENCE,
}: Partial<Record<"classifies" | "sums", () => ModelStep>>) {
  // Both functions are called anew for each request, so a test can change the answer while the
  // controller runs. Without classifies no handler for side requests is passed at all.
  const started = await controllerWithAgents(
    (request) => (isSummary(request) ? sums() : { text: "There are hats." }),
    classifies && { asides: classifies },
  );
  const { controller, projectId } = started;
  await controller.request("classifierStatus", { check: true });
  await controller.request("selectClassifier", { engineId: OLLAMA });
  const conversation = new Conversation(controller);
  await ask(conversation, "Knit hats", projectId);
  return { ...started, conversation };
}

describeWith("Codex and Claude Code", "a small model that", () => {
  test.each(Object.entries(FAILING))("%s holds up nobody", async (_, step) => {
    const { controller, conversation } = await withSmallModel({ classifies: () => step });
    await ask(conversation, "And shoes");
    // None of these answers gives a usable title, so the thread keeps the words of its first
    // prompt.
    expect(await titleOf(controller, conversation.threadId)).toBe("Knit hats");
  });

  test("was cut off with the controller is asked again, and once", async () => {
    // classifies reads this variable at each request: silence before the kill, a proper answer
    // after it.
    let step = SILENCE;
    let asked = 0;
    const classifies = () => {
      asked++;
      return step;
    };
    const { controller, conversation, start } = await withSmallModel({ classifies });
    const { threadId } = conversation;
    // About the prompt and about the answer.
    await expect.poll(() => asked).toBe(2);
    await controller.kill();

    // No further prompt is sent after the restart. The new title can therefore only come from a
    // question that the controller asks again by itself.
    step = { text: JSON.stringify(CLASSIFIED) };
    const next = await start();
    await expect.poll(() => titleOf(next, threadId)).toBe(CLASSIFIED.title);
    await next.close();
    await next.kill();
    // The count is taken once the second controller is gone, so whatever the third one asks raises
    // it above this value.
    const askedUntilNow = asked;
    const last = await start();
    await last.request("classifierStatus", { check: true });
    await last.close();
    expect(asked).toBe(askedUntilNow);
  });

  test("never ends a summary holds up no run, and makes it after the next start", async () => {
    let step = SILENCE;
    let asked = 0;
    const sums = () => {
      asked++;
      return step;
    };
    const { controller, conversation, dataDir, start } = await withSmallModel({ sums });
    const { threadId } = conversation;
    // The controller has to be gone before runs are added to its data behind its back. Twenty runs
    // of 3,000 tokens make 60,000, which gives the next start something to sum up.
    await controller.close();
    await controller.kill();
    // The next run can still be told all of it.
    await addEarlierRuns(dataDir, threadId, { count: 20, tokens: 3_000 });

    // ask takes the controller from the conversation, so the new one must be put there before the
    // next prompt.
    conversation.controller = await start();
    // The summary is now asked for and hangs, so the prompt that follows really runs beside it.
    await expect.poll(() => asked).toBe(1);
    await ask(conversation, "And shoes");
    await conversation.controller.kill();

    step = { text: "## Goal\nHats" };
    const next = await start();
    // Reads what a next run of the thread would be told of the earlier ones. One text is expected,
    // with the summary in it.
    const summaries = async () => {
      const context = await next.request<{ lineage: { text: string }[] }>("threadRunContext", { threadId });
      return context.lineage.map(({ text }) => text);
    };
    await expect.poll(summaries).toEqual([expect.stringContaining("## Goal\nHats")]);
  });
});

describeWith(["Chromium", "Codex and Claude Code", "a Docker engine"], "words of an answer", () => {
  test("are asked about while the agent goes on, and no small model has a say in that", async () => {
    const sold = Promise.withResolvers<void>();
    const asks = ({ body }: ModelRequest, words: string) => JSON.stringify(body).includes(words);
    // The comment's request can also quote the agent's answer, so "Which wool?" is looked for
    // before "Shoes are of leather.". The agent's second request holds its own first words and
    // waits there until sold is resolved.
    const server = await modelServer((request) => {
      if (isAside(request)) return SILENCE;
      if (asks(request, "Which wool?")) return { text: "Merino." };
      if (asks(request, "Shoes are of leather.")) return { until: sold.promise, text: "All is sold." };
      // The tool call makes the agent come back with another request, so these words are on the
      // page while the run is not over.
      return { text: "Shoes are of leather. Hats are of wool.", tools: [{ tool: "Bash", input: { command: "true" } }] };
    });
    const agents = await realAgents(server.url);
    const folder = await temporaryFolder();
    await writeFile(join(folder, "shoes.txt"), "leather\n");
    const application = await startApplication({
      env: {
        HOME: agents.home,
        TARN_CODEX_BIN: "/none",
        TARN_CLAUDE_CODE_BIN: agents.claude,
        TARN_OLLAMA_BASE_URL: "http://[::1]:9/v1",
      },
    });
    // The containers go after the application has ended, when it can no longer start new ones.
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const page = await sendFirstPrompt(application, folder, "Sell all that we have");
    const talk = page.getByTestId("thread-content");
    await talk.getByText("Hats are of wool.").waitFor();

    await selectText(page, "Hats are of wool.");
    const actions = page.getByRole("group", { name: "Selected text actions" });
    await actions.getByRole("button", { name: "Comment" }).click();
    await page.getByRole("textbox", { name: "Comment" }).fill("@sonnet Which wool?");
    // The bar over the selection and the dialog both have a button named "Comment", so the search
    // is limited to the dialog.
    await page.getByRole("dialog", { name: "New comment" }).getByRole("button", { name: "Comment" }).click();
    await talk.getByText("Merino.").waitFor();
    expect(server.prompts.some((request) => asks(request, "> Hats are of wool."))).toBe(true);
    // The reply is on the page and the run's last words are not, which proves that the reply did
    // not wait for the run.
    expect(await talk.getByText("All is sold.").count()).toBe(0);
    sold.resolve();
    await talk.getByText("All is sold.").waitFor();
  });
});
