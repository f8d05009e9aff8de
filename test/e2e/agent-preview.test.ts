/*
 * Runs the application against a scripted model and real agents, and has the agent buy hats in a
 * small shop through the live preview. The model's steps are handed out in order, and three of
 * them wait on promises that the test resolves once the person has gone to the settings, reloaded
 * the page or opened another tool. So each later purchase happens while the person is in a known
 * place, and its result is read from what the model is sent next.
 */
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
 * The text appears 300 ms and one animation frame after the click, so a check made at once would
 * miss it, and it needs a page that still gets frames.
 */
const SHOP = `require("node:http").createServer(({ url }, response) => {
  response.setHeader("content-type", "text/html");
  response.end(\`<title>Shop</title><label>Size <input></label><button>Buy</button><p></p><script>
    document.querySelector("button").onclick = () => setTimeout(() => requestAnimationFrame(() => {
      document.querySelector("p").textContent = "Bought size " + document.querySelector("input").value;
    }), 300);
  </script>\`);
}).listen(3000);`;

describeWith(["Chromium", "a Docker engine", "Codex and Claude Code"], "an agent", () => {
  test("opens the preview when asked to, and uses it wherever the person is meanwhile", async () => {
    const [inSettings, isLoadedAnew, hasOtherTool] = Array.from({ length: 3 }, () => Promise.withResolvers<void>());
    // The page writes "Bought size 58" and the step looks for "bought size 58", so the match has
    // to ignore case.
    const buy = (size: number): Pick<ModelStep, "tools"> => {
      const steps = [
        { kind: "type", selector: "role=textbox[name=Size]", value: String(size) },
        { kind: "click", selector: "text=Buy" },
        { kind: "assert", text: `bought size ${size}` },
      ];
      return { tools: [{ tool: "BrowserPreview", input: { steps, screenshot: true } }] };
    };
    const steps: ModelStep[] = [
      { text: "Hello." },
      buy(58),
      { text: "You have a hat." },
      { ...buy(59), until: inSettings!.promise },
      { ...buy(60), until: isLoadedAnew!.promise },
      { ...buy(61), until: hasOtherTool!.promise },
      { text: "You have more hats." },
    ];
    // Requests without tools get a fixed answer, so that they do not use up a step of the script.
    const server = await modelServer(({ body }) => (body.tools?.length ? steps.shift() : { text: "implementing" }));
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
    await page.getByText("Hello.", { exact: true }).waitFor();

    // The label of the agent's current action may be gone by the time the test looks, so an
    // observer gathers its texts. The undeclared name makes the set a global, which a later
    // evaluate can read.
    await page.evaluate(`(() => {
      seen = new Set();
      const look = () => seen.add(document.querySelector("[data-testid=live-preview-agent]")?.innerText);
      new MutationObserver(look).observe(document.body, { childList: true, characterData: true, subtree: true });
    })()`);
    const prompt = page.getByRole("textbox", { name: "Message" });
    await prompt.fill("Open the live preview and buy a hat of size 58");
    await prompt.press("Enter");
    await page.getByText("You have a hat.", { exact: true }).waitFor();
    const app = page.frameLocator("iframe[data-testid=live-preview-iframe]");
    expect(await app.getByText("Bought size 58").isVisible()).toBe(true);
    expect(await page.evaluate("Array.from(seen).join()")).toContain("The agent types into “Size”");

    await prompt.fill("More of them");
    await prompt.press("Enter");
    await page
      .getByTestId("run-stop")
      .or(page.getByRole("button", { name: "Stop" }))
      .first()
      .waitFor();
    const thread = await page.evaluate("location.hash");
    // With the clock installed, the test can move the page's timers a minute on without waiting.
    await page.clock.install();
    await page.evaluate(`location.hash = "#/settings"`);
    await prompt.waitFor({ state: "hidden" });
    // Pages out of sight give up after a while what they follow.
    await page.clock.fastForward(60_000);
    inSettings!.resolve();
    // The result is JSON text inside a JSON body, so its quote is escaped twice and arrives behind
    // three backslashes. For sizes 59 and 60 the next step is still held back, so the agent cannot
    // run ahead.
    const found = (size: number) =>
      expect.poll(() => JSON.stringify(server.prompts.at(-1)!.body)).toContain(`Found text \\\\\\"bought size ${size}`);
    await found(59);
    await page.evaluate(`location.hash = ${JSON.stringify(thread)}`);
    await page.reload();
    await app.getByText("Buy").waitFor();
    isLoadedAnew!.resolve();
    await found(60);
    await page.getByRole("button", { name: "Changes", exact: true }).click();
    await app.getByText("Buy").waitFor({ state: "hidden" });
    hasOtherTool!.resolve();
    await found(61);
    await page.getByText("You have more hats.", { exact: true }).waitFor();
  });
});
