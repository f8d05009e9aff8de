/*
 * Has a scripted agent publish a page, opens it from the thread in the artifact window, and checks
 * that clicks inside its frame lead to downloads with the names that the page gave.
 */
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { artifactWindow } from "#test/artifact-window.ts";
import { describeWith } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { showNewThread } from "#test/new-thread.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/**
 * It offers files in two ways: a data address in the markup, and a blob address on a link that a
 * script makes and clicks.
 */
const PAGE = `<!doctype html><a download="hats.csv" href="data:text/csv,hat">Export</a><button>Save</button><script>
  document.querySelector("button").onclick = () => {
    const link = document.createElement("a");
    Object.assign(link, { download: "orders.csv", href: URL.createObjectURL(new Blob(["order"])) });
    document.body.append(link);
    link.click();
  };
</script>`;

describeWith("Chromium", "a page that an agent made", () => {
  test("saves the files that it offers", async () => {
    const files = [{ path: "index.html", content: PAGE }];
    const server = await modelServer(({ body }) => {
      // Once the page is published, the last message holds its address: /a/ and 36 characters, the
      // length of a UUID. Before that nothing matches, and the model publishes the page.
      const [, address] = /(\/a\/[0-9a-f-]{36})/.exec(JSON.stringify(body.messages.at(-1))) ?? [];
      if (address) return { text: `See [this page](${address}).` };
      return { tools: [{ tool: "publish_web_artifact", input: { title: "Hats", files } }] };
    });
    const application = await startApplication({ env: { TARN_OLLAMA_BASE_URL: `${server.url}/v1` } });
    const folder = await createRepository(`${await temporaryFolder()}/shop`, { "hats.txt": "" });
    const page = await showNewThread(application, folder, {
      prompt: "List the hats",
      engineId: "api:custom-openai/scripted",
      mode: "planning",
      place: "directory",
    });
    await page.getByRole("link", { name: "this page" }).click();
    const viewer = await artifactWindow(application);
    const names: string[] = [];
    viewer.on("download", (download) => names.push(download.suggestedFilename()));
    await viewer.frameLocator("iframe").getByRole("link", { name: "Export" }).click();
    await expect.poll(() => names).toEqual(["hats.csv"]);
    await viewer.frameLocator("iframe").getByRole("button", { name: "Save" }).click();
    // The list keeps growing, so this also shows that the first file was not saved again.
    await expect.poll(() => names).toEqual(["hats.csv", "orders.csv"]);
  });
});
