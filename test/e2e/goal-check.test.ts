/*
 * Sets a goal in a thread whose repository holds a small web app, and follows the app's preview
 * address through two other conversations. The agent starts the app, a verifier opens it and
 * leaves a picture, and a question asked by the way must be told the address as well. A single
 * model server plays all these parts, telling them apart by words in the request. What it was
 * asked is kept in a map that the test reads at the end.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { type ModelStep, modelServer } from "#test/model-server.ts";
import { showNewThread } from "#test/new-thread.ts";
import { realAgents } from "#test/real-agents.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/**
 * The port has to agree with the one in apps.yml below, and "Hats" is the text that the verifier's
 * capture asserts.
 */
const SHOP = `require("node:http").createServer((_, response) => {
  response.setHeader("content-type", "text/html");
  response.end("<title>Shop</title><h1>Hats</h1>");
}).listen(3000);`;

const CHECK = "Decide whether this criterion holds now";
const QUESTION = "Where can I open it?";
const PREVIEW = /preview URL (https?:\/\/[^\s"\\]+\d)/;

describeWith(["Chromium", "a Docker engine", "Codex and Claude Code"], "a thread's app", () => {
  test("is seen by the check of a goal, whose picture the person gets, and known to who answers by the way", async () => {
    const asked = new Map<string, string>();
    // The first entry whose words occur in the request wins. The order therefore matters: ""
    // occurs in any text and has to stay last, or it would take the requests meant for the others.
    const scripts: [words: string, steps: ((text: string) => ModelStep)[]][] = [
      [QUESTION, [() => ({ text: "There." })]],
      [
        CHECK,
        [
          (text) => {
            const steps = [{ kind: "assert", text: "Hats" }];
            // The verifier has no other source for the address than its own request, so the
            // capture only works if the application put it there.
            return { tools: [{ tool: "BrowserCapture", input: { url: PREVIEW.exec(text)?.[1], steps } }] };
          },
          () => ({ text: "STRATEGY: runtime-verifiable\nVERDICT: proven\n\nThere are hats." }),
        ],
      ],
      [
        "Standing goal for this thread",
        [
          () => ({ tools: [{ tool: "SandboxStart", input: { wait: true } }] }),
          () => ({ tools: [{ tool: "report_goal_progress", input: { criteria: [{ ordinal: 1, done: true }] } }] }),
          () => ({ text: "It sells hats." }),
        ],
      ],
      ["", [() => ({ text: "Hello." })]],
    ];
    const server = await modelServer(({ body }) => {
      // Requests without tools are answered before the scripts are consulted, so that they use up
      // no step.
      if (!body.tools?.length) return { text: "implementing" };
      const text = JSON.stringify(body);
      const [words, steps] = scripts.find(([words]) => text.includes(words))!;
      asked.set(words, text);
      // Steps are used up as they are served, and this is what moves a conversation from its tool
      // call to its closing text.
      return steps.shift()?.(text);
    });
    const agents = await realAgents(server.url);
    const application = await startApplication({ env: { HOME: agents.home, TARN_CLAUDE_CODE_BIN: agents.claude } });
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const folder = await createRepository(join(await temporaryFolder(), "shop"), {
      "shop.js": SHOP,
      "apps.yml": "apps:\n  web:\n    port: 3000\n    startup: node shop.js\n",
    });
    const page = await showNewThread(application, folder, { engineId: "claude-code:sonnet" });
    // The catch-all entry has one step, spent on this first prompt. Waiting for it keeps the goal
    // from being sent while that turn still runs.
    await page.getByText("Hello.", { exact: true }).waitFor();
    const prompt = page.getByRole("textbox", { name: "Message" });
    await prompt.fill("/goal Sell hats\nDone when:\n- the page shows hats");
    await prompt.press("Enter");
    await page.getByText("proven", { exact: true }).waitFor();
    await page.getByText("Goal verifier").click();
    await page.getByRole("region", { name: "What this produced" }).getByRole("img").first().waitFor();

    const threadId = await page.evaluate("location.hash.split('/').pop()");
    const question = { threadId, runId: randomUUID(), prompt: QUESTION };
    await page.evaluate(`tarnLocal.invoke("runs.contextualAsk", ${JSON.stringify(question)})`);
    // The map has no entry until the question reaches the model; undefined does not match, so the
    // poll goes on.
    await expect.poll(() => asked.get(QUESTION)).toMatch(PREVIEW);
  });
});
