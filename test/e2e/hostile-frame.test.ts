/*
 * Puts a page of another origin into the application's window and checks what it can get at. The
 * page runs twice, in the frame and in a sandboxed frame within it; each copy tries six ways to
 * reach the application, the inner one posts its outcomes to the outer one, and that posts both
 * lists to the window. Both also try to open windows and to navigate the window away, the outer
 * one again with each press. The test compares the lists, types beside the frame, and then presses
 * on it over a second connection to count the links that open.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";
import { connectToPage } from "#test/page-connection.ts";

/**
 * It only needs the form of an id: the page puts it into the addresses that it tries, and the test
 * stores nothing under it.
 */
const ID = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

/** Does to the window around it whatever a page can do, at once and with each click, and tells what it could read. */
const HOSTILE_PAGE = `<!doctype html><body style="height: 100vh; margin: 0"><input><script>
const app = "http://app.localhost";
const element = (tag, props) => document.body.appendChild(Object.assign(document.createElement(tag), props));
const times = (work) => [0, 1, 2].forEach(work);

function seize(when) {
  const outside = (index) => "https://example.com/" + when + "/" + index;
  times((index) => open(outside(index)));
  times((index) => open("tarn-local://thread/${ID}"));
  times((index) => open(app + "/a/${ID}"));
  times((index) => {
    const click = new MouseEvent("click", { ctrlKey: true, bubbles: true, cancelable: true, view: window });
    element("a", { href: outside(index) }).dispatchEvent(click);
  });
  const routed = app + "/index.html#/threads";
  for (const url of [routed, app + "/index.html", app + "/index.html?replaced", app + "/a/${ID}", outside("top")]) {
    try { top.location = url; } catch {}
    element("a", { href: url, target: "_top" }).click();
  }
  element("form", { action: app + "/api/artifact-review/${ID}/submit", method: "post", target: "_top" }).submit();
}

const outcome = (work) => work.then(() => "done", () => "refused");
const loaded = (tag, props) => new Promise((onload, onerror) => element(tag, { ...props, onload, onerror }));
const linked = (protocols) => new Promise((resolve, reject) => {
  const socket = new WebSocket("ws://app.localhost/.link", protocols);
  Object.assign(socket, { onopen: resolve, onerror: reject });
});
async function reach() {
  return Promise.all([
    outcome(fetch(app + "/index.html")),
    outcome(fetch(app + "/api/artifact-review/${ID}/submit", { method: "POST", body: "{}" })),
    outcome(loaded("script", { src: app + "/index.html" })),
    outcome(loaded("img", { src: app + "/favicon.ico?" })),
    outcome(linked(["tarnwick"])),
    // To ask for it would fail on a machine without a microphone too.
    document.featurePolicy.allowsFeature("microphone") ? "done" : "refused",
  ]);
}

setInterval(() => document.querySelector("input").focus(), 10);

if (parent === top) {
  addEventListener("pointerdown", () => seize("clicked"));
  // A frame in a sandbox has no origin, as the application's own have none.
  const sandboxed = new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data)));
  element("iframe", { src: location.href, sandbox: "allow-scripts allow-top-navigation allow-popups allow-forms" });
  Promise.all([reach(), sandboxed]).then((reached) => {
    seize("unasked");
    top.postMessage(reached, "*");
  });
} else {
  seize("sandboxed");
  reach().then((reached) => parent.postMessage(reached, "*"));
}
</script>`;

describeWith("Chromium", "a hostile page that the window frames", () => {
  test("reaches nothing of the application, takes no key typed beside it, and opens one link for each click", async () => {
    // Each path gets the same page. The inner frame loads `location.href`, so it runs the same
    // script and takes the other branch, because its parent is the outer frame and not `top`.
    const server = createServer((_request, response) => {
      response.setHeader("content-type", "text/html").end(HOSTILE_PAGE);
    });
    onTestFinished(() => void server.close());
    await once(server.listen(0, "127.0.0.1"), "listening");
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

    const application = await startApplication();
    const page = await application.firstPage();
    const openedLinks = async () => (await application.desktop<{ openedLinks: string[] }>({ do: "look" })).openedLinks;
    // The listener is in place before the frame is, so the message can't be missed; the promise
    // settles with the outer page's message, as the inner one posts to its parent alone. The frame
    // fills the window, so that later presses land in it, and is offered the microphone, so a
    // refusal has to come from elsewhere. `stillThere` marks this document: a navigation of the
    // window would wipe it out.
    const reached = await page.evaluate(`new Promise((resolve) => {
      addEventListener("message", ({ data }) => resolve(data));
      const style = "position: fixed; inset: 0; width: 100%; height: 100%; z-index: 99";
      document.body.append(Object.assign(document.createElement("iframe"), { src: "${address}", style, allow: "microphone *" }));
      window.stillThere = true;
    })`);
    // One entry for each of the six outcomes in `reach`. The first list is the outer frame's, the
    // second the sandboxed one's.
    const refused = Array(6).fill("refused");
    expect(reached).toEqual([refused, refused]);

    // The field lies under the frame, which does not matter for typing: keys go to what has the
    // focus. The block keeps `field` from becoming a global of the page.
    await page.evaluate(`{
      const field = Object.assign(document.createElement("textarea"), { id: "typed" });
      document.body.append(field);
      field.focus();
    }`);
    // Both copies of the page focus their input every 10 ms, so between two keys there is time to
    // lose the focus and with it the letters that follow.
    await page.keyboard.type("for the agent only", { delay: 20 });
    // `typed` is the textarea, since a browser offers an element with an id as a global of that
    // name.
    expect(await page.evaluate("typed.value")).toBe("for the agent only");

    // Playwright halts each window that opens, and at times forgets one that is closed at once: its opener hangs then.
    await page.context().browser()!.close();
    // From here on the window is driven over this connection, and `page` is no longer of use.
    const person = await connectToPage(await application.desktop({ do: "devtools" }));
    onTestFinished(() => person.close());
    // One press has the page ask for many things at once, among them three links by `open` and
    // three by made-up clicks with Ctrl. The list may still grow by just one: to 1 after the first
    // press and to 2 after the second.
    for (const clicks of [1, 2]) {
      await person.click(600, 600);
      await expect.poll(openedLinks).toHaveLength(clicks);
    }
    // Index 0 is the first `open` of each press. Links asked for without a press would stand here
    // with "unasked" or "sandboxed" in their address.
    expect(await openedLinks()).toEqual(["https://example.com/clicked/0", "https://example.com/clicked/0"]);
    // The mark shows that none of the navigations replaced the document, and the call that the
    // window's bridge still answers in it.
    expect(await person.run("stillThere && tarnLocal.invoke('app.window.describe')")).toMatchObject({ ok: true });
    // Neither the `open` calls nor the clicks with Ctrl have left a further window.
    expect(await application.desktop({ do: "windows" })).toHaveLength(1);
  });
});
