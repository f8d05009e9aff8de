import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/** Its pages tell where they are. A picture on them never arrives, so that they never end loading. */
const SHOP = `require("node:http").createServer(({ url }, response) => {
  if (url === "/slow.png") return;
  response.setHeader("content-type", "text/html");
  response.end(\`<title>Shop</title><h1>Shoes at \${url}</h1><a href="/hats">Hats</a><img src="/slow.png">\`);
}).listen(3000);`;

describeWith(["Chromium", "a Docker engine"], "the preview", () => {
  test("shows the thread's running app beside the talk, takes its picture, and follows where it goes", async () => {
    const folder = await temporaryFolder();
    await writeFile(join(folder, "shop.js"), SHOP);
    await writeFile(join(folder, "apps.yml"), "apps:\n  web:\n    port: 3000\n    startup: node shop.js\n");
    const application = await startApplication();
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const page = await application.firstPage();
    // A model that was chosen before: no provider answers here, but the thread gets its copy all the same.
    const defaultModelSelection = { kind: "model", engineId: "codex:gpt-5" };
    await page.evaluate(`tarnLocal.invoke("app.preferences.patch", ${JSON.stringify({ defaultModelSelection })})`);
    await page.reload();
    await page.getByRole("button", { name: "Set up later" }).click();
    const choosing = application.desktop({ do: "answer", with: folder });
    await page.getByRole("button", { name: "Open a folder" }).click();
    await choosing;
    await page.getByRole("button", { name: "Open folder" }).click();
    const prompt = page.getByRole("textbox", { name: "Prompt" });
    await prompt.fill("Hello");
    await prompt.press("Enter");
    await page.getByRole("heading", { name: "Run failed" }).waitFor();

    await page.getByRole("button", { name: "Preview", exact: true }).click();
    const app = page.frameLocator("iframe[data-testid=live-preview-iframe]");
    const shows = (path: string) => app.getByRole("heading", { name: `Shoes at ${path}`, exact: true }).waitFor();
    const address = page.getByRole("textbox", { name: "Preview URL" });
    await shows("/");
    await page.getByRole("button", { name: "Screenshot" }).click();
    await page.getByText(/^Image 1: preview-/).waitFor();
    await app.getByRole("link", { name: "Hats" }).click();
    await shows("/hats");
    await expect.poll(() => address.inputValue()).toBe("/hats");
    await page.getByRole("button", { name: "Back", exact: true }).click();
    await shows("/");
    await address.fill("//example.com/");
    await address.press("Enter");
    await page.getByText(/^The preview stays on .*Enter a path such as/).waitFor();
    await address.fill("socks?size=9");
    await address.press("Enter");
    await shows("/socks?size=9");
  });
});
