/*
 * Goes through the tools of the preview in one session, with the picker, the console, the network
 * list, the queue of changes and the comments, and then reads what the agent was told. A small
 * shop runs as the app and answers each call to its API with an error. The steps build on each
 * other: a click on the heading makes the errors that go with the first change, two changes are
 * queued, and an area and a comment that are given up must not add to them. Sending the queue uses
 * the second scripted answer.
 */
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { type ModelStep, modelServer } from "#test/model-server.ts";
import { showNewThread } from "#test/new-thread.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/**
 * A click on the heading sends a request that fails with 500 and then logs an error, so both the
 * network list and the console have something to show. The backslashes keep the inner template
 * part of the program's text.
 */
const SHOP = `require("node:http").createServer(({ url }, response) => {
  if (url.startsWith("/api/")) response.statusCode = 500;
  response.setHeader("content-type", "text/html");
  response.end(\`<title>Shop</title><h1>Hats</h1><button class="buy">Buy</button><ul><li>Bowler</li><li>Beret</li></ul>
  <script>
    document.querySelector("h1").onclick = async () => {
      await fetch("/api/stock?token=s3cret", { method: "POST", body: "size=58" });
      console.error("No hats in size 58");
    };
  </script>\`);
}).listen(3000);`;

describeWith(["Chromium", "a Docker engine"], "the tools of a previewed page", () => {
  test("what the person points at goes to the agent with their wishes", async () => {
    const steps: ModelStep[] = [{ text: "Hello." }, { text: "Both are done." }];
    // Only requests that offer tools use up a step. Those without get one fixed word, so they
    // can't shift the two answers.
    const server = await modelServer(({ body }) => (body.tools?.length ? steps.shift() : { text: "implementing" }));
    const application = await startApplication({ env: { TARN_OLLAMA_BASE_URL: `${server.url}/v1` } });
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const folder = await createRepository(join(await temporaryFolder(), "shop"), {
      "shop.js": SHOP,
      "apps.yml": "apps:\n  web:\n    port: 3000\n    startup: node shop.js\n",
    });
    const page = await showNewThread(application, folder, { engineId: "api:custom-openai/scripted" });
    await page.setViewportSize({ width: 1600, height: 1000 });
    // Shows that the first answer has been used up, so the one to the queued changes will be the
    // second.
    await page.getByText("Hello.", { exact: true }).waitFor();

    await page.getByRole("button", { name: "Preview", exact: true }).click();
    const app = page.frameLocator("iframe[data-testid=live-preview-iframe]");
    await app.getByText("Bowler").waitFor();
    // A locator is looked up anew at each use, so these three serve for each round of picking
    // below.
    const picker = page.getByRole("button", { name: "Select element" });
    const hint = page.getByTestId("live-preview-picker-hint");
    const wish = page.getByRole("textbox", { name: "What should change?" });

    // The hint is there as long as picking is on. Later rounds wait for it before they click in
    // the page, or the click could reach the shop itself. Escape leaves without a choice.
    await picker.click();
    await hint.waitFor();
    await page.keyboard.press("Escape");
    await hint.waitFor({ state: "detached" });

    // Picking is off here, so this click does reach the shop and runs the heading's handler.
    await app.getByRole("heading", { name: "Hats" }).click();
    await page.getByRole("button", { name: "Developer tools" }).click();
    await page.getByRole("tab", { name: "Console, 1 error" }).click();
    await page.getByRole("log", { name: "Console" }).getByText("No hats in size 58").waitFor();
    await page.getByRole("tab", { name: "Network" }).click();
    await page.getByRole("button", { name: "POST /api/stock" }).click();
    await page.getByRole("tab", { name: "Request", exact: true }).click();
    await page.getByText("size=58", { exact: true }).waitFor();

    await picker.click();
    await hint.waitFor();
    await app.getByRole("button", { name: "Buy" }).click();
    await page.getByRole("heading", { name: '"Buy" button' }).waitFor();
    await wish.fill("Make it green");
    // The errors are those of the earlier click on the heading; the button that was picked has no
    // handler.
    await page.getByText("With a screenshot and 2 errors").waitFor();
    await page.getByRole("button", { name: "Add to queue" }).click();

    await picker.click();
    await hint.waitFor();
    // The box is measured from the corner of the whole window, even for an element in a frame, so
    // its numbers fit `page.mouse`. The drag starts 4 pixels above the list and ends 8 below it,
    // in four moves, so that the page sees movement between press and release.
    const list = (await app.getByRole("list").boundingBox())!;
    await page.mouse.move(list.x + 4, list.y - 4);
    await page.mouse.down();
    await page.mouse.move(list.x + list.width - 4, list.y + list.height + 8, { steps: 4 });
    await page.mouse.up();
    await page.getByRole("heading", { name: "Selected area" }).waitFor();
    // Gives the area up, so it is not among the two changes that are counted later.
    await page.keyboard.press("Escape");
    await wish.waitFor({ state: "detached" });

    await picker.click();
    await hint.waitFor();
    // With Shift a click adds to the choice and does not end it; "Done" does that after the second
    // element.
    await app.getByText("Bowler").click({ modifiers: ["Shift"] });
    await page.getByTestId("live-preview-picker-count").getByText("1 selected").waitFor();
    await app.getByText("Beret").click({ modifiers: ["Shift"] });
    await page.getByRole("button", { name: "Done" }).click();
    await wish.fill("Say what they cost");
    await page.getByRole("button", { name: "Add to queue" }).click();

    // Here the way leads over the menu of the element, and the wish becomes a comment, which goes
    // to the thread at once and not into the queue.
    await app.getByRole("heading", { name: "Hats" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Request a change" }).click();
    await page.getByRole("radio", { name: "Comment" }).click();
    await page.getByRole("textbox", { name: "Comment" }).fill("Too many hats.");
    await page.getByRole("textbox", { name: "Comment" }).press("ControlOrMeta+Enter");
    const comment = page.getByTestId(/^thread-message-/);
    await comment.getByText("Too many hats.").waitFor();
    // Who comments on one element goes on with the next.
    await picker.click();
    await hint.waitFor();
    await app.getByText("Beret").click();
    await page.getByRole("textbox", { name: "Comment" }).fill("This one, too.");
    // Leaves the second comment unsent, so the steps below still deal with the first.
    await page.keyboard.press("Escape");
    await comment.getByRole("button", { name: "Locate in current tab" }).click();
    await comment.getByText("Selected element highlighted in your current preview.").waitFor();
    await comment.getByRole("button", { name: "Open in preview" }).click();
    // The second tab of that name is the page that "Open in preview" has just opened beside the
    // first.
    await page.getByRole("tab", { name: "Shop" }).nth(1).waitFor();
    await comment.getByText("Selected element highlighted in your current preview.").waitFor();
    const pages = page.getByRole("tablist", { name: "Pages" });
    await pages.getByRole("button", { name: "Close page" }).click();
    // With one page left, the list of pages goes away.
    await pages.waitFor({ state: "detached" });
    await comment.getByRole("button", { name: "View captured state" }).click();
    await comment.getByRole("img", { name: /^Captured preview/ }).waitFor();

    const queue = page.getByRole("region", { name: "Changes from the preview" });
    await queue.getByText("2 changes from the preview").waitFor();
    // The queue has to outlive the page: after loading anew it still holds both changes.
    await page.reload();
    await queue.getByText("2 changes from the preview").waitFor();
    await queue.getByRole("button", { name: "Send changes" }).click();
    await page.getByText("Both are done.", { exact: true }).waitFor();
    expect(await queue.count()).toBe(0);
    // The last request that the model server got holds what the agent was told: how many changes
    // there are, the picked button's selector and the second picture's name. The token stood in
    // the address of the failed request, so it must have been left out on the way.
    const told = JSON.stringify(server.prompts.at(-1)!.body);
    expect(told).toContain("Make these 2 queued changes from the live preview");
    expect(told).toContain("body > button.buy");
    expect(told).toContain("change-2.jpg");
    expect(told).not.toContain("s3cret");
  });
});
