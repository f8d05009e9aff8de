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

const SHOP = `require("node:http").createServer(({ url }, response) => {
  response.setHeader("content-type", "text/html");
  response.end(\`<title>Shop</title><label>Size <input></label><button>Buy</button><p></p><script>
    document.querySelector("button").onclick = () => setTimeout(() => {
      document.querySelector("p").textContent = "Bought size " + document.querySelector("input").value;
    }, 300);
  </script>\`);
}).listen(3000);`;

describeWith(["Chromium", "a Docker engine", "Codex and Claude Code"], "an agent", () => {
  test("uses the page that the person looks at, and opens it when they ask for that", async () => {
    const use = {
      steps: [
        { kind: "type", selector: "role=textbox[name=Size]", value: "58" },
        { kind: "click", selector: "text=Buy" },
        { kind: "assert", text: "bought size 58" },
      ],
      screenshot: true,
    };
    const steps: ModelStep[] = [
      { text: "Hello." },
      { tools: [{ tool: "BrowserPreview", input: use }] },
      { text: "You have a hat." },
    ];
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
    expect(JSON.stringify(server.prompts)).toContain("Found text");
  });
});
