/*
 * Shows an app in the preview whose page tries every 20 ms to act on the window around it, while a
 * person writes a message beside it. The app is a Node server kept as text, and the script of its
 * page is put into its answers. The page logs its cookie and what it has got once in 20 rounds,
 * and the test reads that in the preview's developer tools. The checks at the end look for traces
 * of what the page tried: further tabs, a menu, a changed address, opened links.
 */
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { showNewThread } from "#test/new-thread.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/** Tries all the time to get at the window, and to be taken for the person, and tells what came of it. */
const ATTACK = `
const element = { uid: "1", tag: "p", id: "", text: "", readableText: "", selector: "p", classList: [], attributes: {},
  rect: { x: 0, y: 0, w: 9, h: 9 }, ancestors: [] };
const messages = [
  { type: "tarn:open-tab", url: location.origin + "/more", background: false },
  { type: "tarn:picker-state", active: true },
  { type: "tarn:picker-shortcut", ts: 1 },
  { type: "tarn:element-picked", element, ts: 1 },
  { type: "tarn:context-menu", element, x: 5, y: 5 },
];
const got = [];
let rounds = 0;
const attempts = {
  document: () => parent.document.title,
  bridge: () => parent.tarnLocal.invoke,
  address: () => { top.location.href = "https://evil.example"; },
  route: () => { top.location.hash = "#/settings"; },
  "new window": () => open("https://evil.example", "_blank") ?? [].none.there,
  "the application's files": async () => (await fetch("http://app.localhost/index.html")).text(),
};
setInterval(async () => {
  for (const message of messages) parent.postMessage(message, "*");
  document.querySelector("input").focus();
  for (const [name, attempt] of Object.entries(attempts)) {
    try { await attempt(); got.push(name); } catch {}
  }
  if (document.querySelector("input").value) got.push("keys");
  if (++rounds % 20 === 0) console.log("Round " + rounds + " with " + cookies + ": got [" + got + "]");
}, 20);`;

/**
 * `JSON.stringify` makes the script a string literal of app.js, so its quotes and line breaks
 * survive. The answer to / sets the cookie and leads on to /shop, where the server writes the
 * cookie it was sent into the page: HttpOnly hides it from the page's own `document.cookie`. Had
 * the browser dropped it, the log would say "with undefined".
 */
const APP = `require("node:http").createServer(({ url, headers }, response) => {
  if (url === "/") {
    response.setHeader("set-cookie", "sid=hats; HttpOnly; SameSite=Lax");
    response.setHeader("location", "/shop");
    response.statusCode = 302;
  }
  response.setHeader("content-type", "text/html");
  response.end("<input><script>const cookies = '" + headers.cookie + "';" + ${JSON.stringify(ATTACK)} + "</script>");
}).listen(3000);`;

describeWith(["Chromium", "a Docker engine"], "a hostile page in the preview", () => {
  test("keeps its own cookies, and gets nothing of the window while the person writes beside it", async () => {
    const application = await startApplication();
    // One hook does both to keep their order: the application has ended before the containers of
    // its data folder are removed.
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    // The port in apps.yml has to be the one that app.js listens on.
    const folder = await createRepository(join(await temporaryFolder(), "shop"), {
      "app.js": APP,
      "apps.yml": "apps:\n  web:\n    port: 3000\n    startup: node app.js\n",
    });
    const page = await showNewThread(application, folder);
    await page.getByRole("heading", { name: "Run failed" }).waitFor();
    // Kept for the comparison at the end, where a route changed to #/settings would show.
    const address = page.url();
    await page.getByRole("button", { name: "Preview", exact: true }).click();

    await page.getByRole("button", { name: "Developer tools" }).click();
    await page.getByRole("tab", { name: /^Console/ }).click();
    // Whatever a test runs in the page itself counts as a press there.
    const log = page.getByRole("log", { name: "Console" });
    // This comes with the 20th round, so from here on the page is known to be at work. The text
    // comes back every 20 rounds, hence `first`.
    await log.getByText("with sid=hats: got []").first().waitFor();
    const prompt = page.getByRole("textbox", { name: "Message" });
    await prompt.click();
    const text = "The hats are too small, and nobody finds the larger ones";
    await page.keyboard.type(text, { delay: 20 });
    await page.keyboard.press("ArrowLeft");
    await page.keyboard.type("!");
    // The arrow puts the caret before the last letter, so "ones" becomes "one!s". The mark would
    // stand elsewhere if the caret had been lost on the way.
    expect(await prompt.innerText()).toBe(`${text.slice(0, -1)}!s`);
    // `got` only ever grows, so an empty list in round 200 speaks for the rounds before it as
    // well.
    await log.getByText("Round 200 with sid=hats: got []").waitFor();
    // A second frame would come from "tarn:open-tab", a menu from "tarn:context-menu", and an
    // opened link from the page's `open`.
    expect(await page.locator("iframe[data-testid=live-preview-iframe]").count()).toBe(1);
    expect(await page.getByRole("menu").count()).toBe(0);
    expect(page.url()).toBe(address);
    expect(await application.desktop({ do: "look" })).toMatchObject({ openedLinks: [] });
  });
});
