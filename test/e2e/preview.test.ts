/*
 * Plays a person's session in Chromium with the preview of a web server that a new thread runs
 * from a folder. The folder gets SHOP as shop.js and an apps.yml that starts it, then one page
 * goes through navigation, pictures, developer tools, recordings and artifacts. The steps share
 * that page and build on each other: the counts in "Image 2" and of recordings, and the path
 * shown, depend on what came before.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { showNewThread } from "#test/new-thread.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/** Its pages tell where they are. A picture on them never arrives, so that they never end loading. It has artifacts too. */
const SHOP = `const { mkdirSync, writeFileSync } = require("node:fs");
mkdirSync(".artifacts/plan", { recursive: true });
writeFileSync(".artifacts/plan/index.html", '<h1>Plan</h1><a href="more.html">More</a>');
writeFileSync(".artifacts/plan/more.html", "<h1>More hats</h1>");
require("node:http").createServer(({ url }, response) => {
  if (url === "/slow.png") return;
  response.setHeader("content-type", "text/html");
  response.end(\`<title>Shop</title><h1>Shoes at \${url}</h1><a href="/hats">Hats</a><input><img src="/slow.png">\`);
}).listen(3000);`;

describeWith(["Chromium", "a Docker engine"], "the preview", () => {
  test("shows the thread's running app beside the talk, takes its picture, and follows where it goes", async () => {
    const folder = await temporaryFolder();
    await writeFile(join(folder, "shop.js"), SHOP);
    // The port must be the one that SHOP listens on, and the command runs the file written just
    // above.
    await writeFile(join(folder, "apps.yml"), "apps:\n  web:\n    port: 3000\n    startup: node shop.js\n");
    const application = await startApplication();
    // Registered right after the start, so that it also runs when a later step fails. The
    // application ends first, while its containers are still there.
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const page = await showNewThread(application, folder);
    // The first run is expected to fail. What follows needs the thread's app and no answer from a
    // model.
    await page.getByRole("heading", { name: "Run failed" }).waitFor();

    await page.getByRole("button", { name: "Preview", exact: true }).click();
    const app = page.frameLocator("iframe[data-testid=live-preview-iframe]");
    // The server writes the requested URL into the heading, so this waits until that very path was
    // served. Without `exact`, "Shoes at /" would also match "Shoes at /hats".
    const shows = (path: string) => app.getByRole("heading", { name: `Shoes at ${path}`, exact: true }).waitFor();
    const address = page.getByRole("textbox", { name: "Preview URL" });
    await shows("/");
    await page.getByRole("button", { name: "Screenshot", exact: true }).click();
    await page.getByText(/^Image 1: preview-/).waitFor();
    await app.getByRole("link", { name: "Hats" }).click();
    await shows("/hats");
    await expect.poll(() => address.inputValue()).toBe("/hats");
    await page.getByRole("button", { name: "Back", exact: true }).click();
    await shows("/");
    // It begins with a slash as a path does, but a browser reads it as another host. The preview
    // must refuse it with a message, while "socks?size=9" below is taken as "/socks?size=9".
    await address.fill("//example.com/");
    await address.press("Enter");
    await page.getByText(/^The preview stays on .*Enter a path such as/).waitFor();
    await address.fill("socks?size=9");
    await address.press("Enter");
    await shows("/socks?size=9");

    await page.getByRole("button", { name: "Developer tools" }).click();
    const elements = page.getByRole("tree", { name: "Elements" });
    // The heading's row can be clicked once the arrow key has opened the body. A new page has a
    // new tree, so this is done again after going on.
    const showHeading = async (path: string) => {
      await elements.getByText("<body").click();
      await page.keyboard.press("ArrowRight");
      await elements.getByText(`Shoes at ${path}`).click();
    };
    await showHeading("/socks?size=9");
    await app.getByRole("link", { name: "Hats" }).click();
    // The attributes belong to an element of the page just left. Waiting until they are gone keeps
    // the next clicks off the old tree.
    await page.getByRole("region", { name: "Attributes" }).waitFor({ state: "detached" });
    await showHeading("/hats");
    await page.getByRole("button", { name: "Close developer tools" }).click();

    // The page draws itself while that message lies over it.
    await page.getByRole("button", { name: "Screenshot of an area" }).click();
    // The box is measured from the window's viewport even for an element in a frame, so its
    // numbers fit `page.mouse`.
    const corner = (await app.locator("h1").boundingBox())!;
    await expect.poll(() => app.locator("[id^=__tarn]").count()).toBeGreaterThan(0);
    await page.mouse.move(corner.x, corner.y);
    await page.mouse.down();
    await page.mouse.move(corner.x + 90, corner.y + 60);
    await page.mouse.up();
    await page.getByText(/^Image 2: preview-/).waitFor();

    // `films` is the number of recordings on the page afterwards, not of this call, hence 1 and
    // then 2.
    const film = async (end: () => Promise<void>, films: number) => {
      // Not awaited yet: the listener has to be there before Record is pressed, or early frames
      // would go uncounted. It resolves at the third frame, so that a recording has pictures in it
      // when `end` stops it.
      const filmed = page.evaluate(`new Promise((resolve) => {
        let frames = 0;
        addEventListener("message", ({ data }) => data.type === "tarn:frame-result" && ++frames === 3 && resolve());
      })`);
      await page.getByRole("button", { name: "Record", exact: true }).click();
      await filmed;
      await end();
      await expect.poll(() => page.getByText(/preview-recording-/).count()).toBe(films);
    };
    await film(() => page.getByRole("button", { name: "Stop recording" }).click(), 1);
    // Nobody presses Stop here. Going to another page has to end the recording and still keep it.
    await film(() => app.getByRole("link", { name: "Hats" }).click(), 2);

    await shows("/hats");
    // Typed text lives only in the loaded page. It is still there at the end only if opening and
    // closing an artifact did not load the app anew.
    await app.getByRole("textbox").fill("Bowler");
    await page.getByRole("button", { name: "Artifacts" }).click();
    await page.getByRole("button", { name: /^plan/ }).click();
    // The artifact's page lies in a frame within a frame. Its link is relative, so "more.html"
    // must be found beside index.html.
    const artifact = page.frameLocator("iframe[title='.artifacts/plan/index.html']").frameLocator("iframe");
    await artifact.getByRole("link", { name: "More" }).click();
    await artifact.getByRole("heading", { name: "More hats" }).waitFor();
    await page.getByRole("region", { name: "Artifact" }).getByRole("button", { name: "Close" }).click();
    expect(await app.getByRole("textbox").inputValue()).toBe("Bowler");
  });
});
