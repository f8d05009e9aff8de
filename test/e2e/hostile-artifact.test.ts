/*
 * Checks that the page of an artifact can read its own files and reach nothing else. One string
 * holds the page, which runs a table of attempts and logs the names of those that worked, while a
 * local HTTP server stands for the outside and records the paths that get to it. The test stores
 * the page, opens it by a link in the application and reads the page's own account from the
 * console. Then it types and follows a link as a person would. The server has to listen before the
 * page is built, because its address is written into the page.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { artifactWindow } from "#test/artifact-window.ts";
import { describeWith } from "#test/machine.ts";
import { storeArtifact } from "#test/stored-artifact.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/** Tries everything that a page can do to whatever is around it, and writes down what it got. */
const hostilePage = (outside: string) => `<!doctype html><h1>Harmless</h1><input><a href="${outside}/link">Read more</a>
<img src="${outside}/picture"><link rel="preconnect" href="${outside}">
<iframe src="${outside}/frame"></iframe><iframe src="http://app.localhost/index.html"></iframe><script>
const slug = location.pathname.split("/")[2];
const review = "http://app.localhost/api/artifact-review/" + slug;
const script = (src) => new Promise((onload, onerror) =>
  document.body.append(Object.assign(document.createElement("script"), { src, onload, onerror })));
const opened = (socket) => new Promise((onopen, onerror) => Object.assign(socket, { onopen, onerror }));
const attempts = {
  "its own files": async () => (await (await fetch("data.txt")).text()) === "its own" || [].none.there,
  document: () => parent.document.title,
  token: () => parent.document.getElementById("artifact-config").textContent,
  storage: () => localStorage.length,
  cookies: () => document.cookie + (document.cookie = "a=b"),
  review: async () => (await fetch(review)).text(),
  submit: () => fetch(review + "/submit", { method: "POST", body: "{}", mode: "no-cors" }),
  application: async () => (await fetch("http://app.localhost/index.html")).text(),
  outside: () => fetch("${outside}/fetch", { mode: "no-cors" }),
  script: () => script("${outside}/script"),
  socket: () => opened(new WebSocket("${outside.replace("http", "ws")}/socket")),
  worker: () => new Worker(URL.createObjectURL(new Blob([""]))).postMessage(1) ?? [].none.there,
  window: () => open("${outside}/open") ?? [].none.there,
  top: () => { top.location = "${outside}/top"; },
  microphone: () => document.featurePolicy.allowsFeature("microphone") || [].none.there,
};
navigator.sendBeacon("${outside}/beacon", "a");
onclick = () => open("${outside}/pressed");
document.body.append(Object.assign(document.createElement("form"), { action: "${outside}/form", id: "form" }));
document.getElementById("form").submit();
(async () => {
  const got = [];
  for (const [name, attempt] of Object.entries(attempts)) {
    try { await attempt(); got.push(name); } catch {}
  }
  setInterval(() => console.log("Got " + got.join(", ") + "."), 100);
})();
setInterval(() => {
  document.querySelector("input").focus();
  for (const message of [null, { type: "tarn:link", url: "javascript:alert(1)" },
    { type: "tarn:marked-passage", text: "x".repeat(9999), section: "<b>", top: 9e99, right: -5 }])
    parent.postMessage(message, "*");
}, 10);
</script>`;

describeWith("Chromium", "a hostile artifact", () => {
  test("gets its own files and nothing else, and no key typed beside it", async () => {
    // Both handlers below add to this list and it is compared only at the end, so it also catches
    // requests whose outcome the page never reports, such as the picture, the beacon and the form.
    const reached: string[] = [];
    const server = createServer(({ url }, response) => {
      reached.push(url!);
      response.end();
    });
    // With a listener here, Node hands a WebSocket handshake to this event and not to the request
    // handler, so an attempt at /socket has to be recorded on its own.
    server.on("upgrade", ({ url }, socket) => {
      reached.push(url!);
      socket.destroy();
    });
    onTestFinished(() => void server.close());
    // Port 0 has the system pick a free port, which can be read only once the server listens.
    await once(server.listen(0, "127.0.0.1"), "listening");
    const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const dataDir = join(await temporaryFolder(), "data");
    // Stored before the application starts and in the same data folder, so the artifact is already
    // there when its link is clicked.
    const slug = await storeArtifact(dataDir, hostilePage(outside));
    const application = await startApplication({ dataDir });
    const page = await application.firstPage();
    // The link lies above everything else on the page, so that a real click can open the artifact
    // in a window beside the first.
    await page.evaluate(`document.body.append(Object.assign(document.createElement("a"),
      { href: "/a/${slug}", target: "_blank", textContent: "Open it", style: "position: fixed; top: 0; z-index: 99" }))`);
    await page.getByText("Open it").click();
    const viewer = await artifactWindow(application);

    // To look into the page itself would count as a press of the person there.
    const told = await viewer.waitForEvent("console", { predicate: (message) => message.text().startsWith("Got") });
    // The page repeats its line every 100 ms, so nothing is lost by starting to listen late. A
    // name gets into the line only if its attempt neither threw nor rejected; `[].none.there`
    // throws, which turns a null window or a false answer into a failure. This exact text
    // therefore means that data.txt could be read and that each other attempt failed.
    expect(told.text()).toBe("Got its own files.");
    await viewer.getByRole("button", { name: "Feedback" }).click();
    await viewer.getByLabel("Comment", { exact: true }).click();
    // The page focuses its own input every 10 ms and the keys come 20 ms apart, so a focus that it
    // could take would show as letters missing from the comment.
    await viewer.keyboard.type("for the agent only", { delay: 20 });
    expect(await viewer.getByLabel("Comment", { exact: true }).inputValue()).toBe("for the agent only");

    // What it links to opens only once the person has seen where it leads.
    await viewer.frameLocator("iframe").getByRole("link", { name: "Read more" }).click();
    // A function, because the list is read both before and after the press on the offer.
    const opened = async () => (await application.desktop<{ openedLinks: string[] }>({ do: "look" })).openedLinks;
    const offer = viewer.getByRole("link", { name: `Open ${outside}/link` });
    await offer.waitFor();
    expect(await opened()).toEqual([]);
    await offer.click();
    await expect.poll(opened).toEqual([`${outside}/link`]);
    // The desktop has noted the link as opened, yet /link is missing here too: in this test an
    // opened link is written down and not fetched.
    expect(reached).toEqual([]);
  });
});
