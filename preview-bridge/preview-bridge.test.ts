/*
 * Runs previewed pages in Chromium, each framed by a window, and checks both sides of the exchange
 * between them. A test opens its own page, acts inside it through page.frame, and speaks for the
 * window with page.send for a message or page.run for a command whose answer it awaits. What the
 * page told the window is read back by message type with page.told. Messages travel on their own
 * time, so many checks poll, and some await a later command first. Within a test the steps build
 * on one another: the told lists keep growing, and changes to the page stay.
 */
import { expect, test } from "vitest";
import { describeWith } from "#test/machine.ts";
import { previewedPages } from "#test/previewed-page.ts";

describeWith("Chromium", "a previewed page", () => {
  const pages = previewedPages();

  test("says nothing until the window around it asks, and then does so once", async () => {
    // Without an init the window has asked for nothing yet, while the page's script already logs.
    // That early line must not turn up later either.
    const page = await pages.open("<title>Shop</title><script>console.log('unheard')</script>", { init: null });
    // Whoever is not the window around it may say what it likes.
    await page.frame.evaluate(
      "new Promise((heard) => { onmessage = heard; postMessage({ type: 'tarn:bridge-init' }, '*') })",
    );
    expect(await page.window.evaluate("told")).toEqual([]);

    // The first init turns capturing off and the second does not mention it. One ready message and
    // no console message at the end show that the second neither starts the bridge again nor turns
    // capturing on.
    await page.send({ type: "tarn:bridge-init", captureActive: false });
    await page.send({ type: "tarn:bridge-init" });
    // Logs once more after both inits. Its answer is awaited, so the messages sent before it have
    // been handled when the counting starts.
    await page.run("browser_eval", { expr: "console.log('unheard')" });
    expect(await page.told("tarn:bridge-ready")).toHaveLength(1);
    expect(await page.told("tarn:console")).toEqual([]);
  });

  test("tells what it logged, threw and requested since its first moment", async () => {
    // The call of missing() has to come last, because its ReferenceError ends the script and
    // nothing after it would run.
    const loading = "console.error('no key'); void fetch('/stock'); missing()";
    const page = await pages.open(`<script>${loading}</script><p>`, { answer: (_, response) => response.end("[]") });
    expect(await page.told("tarn:console")).toMatchObject([{ level: "error", args: [{ value: "no key" }] }]);
    expect(await page.told("tarn:error")).toMatchObject([{ message: expect.stringContaining("missing is not") }]);
    // One request makes two messages, the first with its address and the second with its status.
    // The second waits for the server, hence the poll.
    await expect.poll(() => page.told("tarn:network")).toMatchObject([{ url: "/stock" }, { status: 200 }]);
  });

  test("stays as it is where another site frames it", async () => {
    const page = await pages.open("<p>", { init: null, parentOrigin: "http://app.localhost" });
    // Adding functions joins their source texts. A built-in one reads "[native code]" where a
    // function written in script shows its body.
    expect(await page.frame.evaluate("/native code/.test(fetch + console.log + history.pushState)")).toBe(true);
  });

  test("reports where the page goes", async () => {
    const page = await pages.open("<title>Shop</title>");
    // Read before the page moves, since the frame's address changes with pushState. It ends in a
    // slash, so the pushed address is this one with "cart" after it.
    const url = page.frame.url();
    await page.frame.evaluate("history.pushState(null, '', '/cart'); history.back()");
    await expect
      .poll(() => page.told("tarn:navigation"))
      .toMatchObject([
        { navigationType: "load", title: "Shop", url },
        { navigationType: "push", url: `${url}cart` },
        { navigationType: "traverse", url },
      ]);
    // A new title without any move is reported as a navigation too. Looking at the last entry
    // leaves the three before it out of the comparison.
    await page.frame.evaluate("document.title = 'Sale'");
    await expect.poll(async () => (await page.told("tarn:navigation")).at(-1)).toMatchObject({ title: "Sale" });
  });

  const long = "x".repeat(5_000);
  test("shows what it logs", async () => {
    const page = await pages.open("<body class=wide>");
    // Each row pairs source text with the arguments expected from it. It is text because
    // functions, symbols, cycles and throwing getters have to be made inside the page.
    const logged: [values: string, args: unknown[]][] = [
      ["'a', 1, null, undefined", ["a", "1", "null", "undefined"].map((value) => ({ kind: "primitive", value }))],
      ["document.body", [{ kind: "element", tag: "body", id: "", className: "wide" }]],
      [
        "() => 1, Symbol('s'), 1n",
        ["ƒ anonymous", "Symbol(s)", "[Unserializable]"].map((value) => ({ kind: "primitive", value })),
      ],
      ["(() => { const a = { b: 1 }; a.a = a; return a })()", [{ kind: "json", value: '{"b":1,"a":"[Circular]"}' }]],
      [`["${long}"]`, [{ kind: "json", value: `["${long.slice(2, 4_000)}…` }]],
      ["{ get bad() { throw new Error('no') } }", [{ kind: "primitive", value: "[Unserializable]" }]],
    ];
    // One after the other, because the comparison below goes by position.
    for (const [values] of logged) await page.frame.evaluate(`console.info(${values})`);
    const expected = logged.map(([, args]) => ({ level: "info", args }));
    await expect.poll(() => page.told("tarn:console")).toMatchObject(expected);
  });

  test("shows errors that nobody caught", async () => {
    const page = await pages.open("<p>");
    // Listening to a request must not count as taking care of its failure.
    await page.frame.evaluate("setTimeout(() => { missing() }); void fetch('http://127.0.0.1:1/')");
    // The timer and the failing request may finish in either order, so the messages are sorted
    // before they are compared.
    await expect
      .poll(async () => (await page.told("tarn:error")).map(({ message }) => message).sort())
      .toEqual(["Failed to fetch", "Uncaught ReferenceError: missing is not defined"]);
  });

  test("shows requests with their answers, and leaves both to the page", async () => {
    const page = await pages.open("<p>", {
      answer(request, response) {
        response.setHeader("content-type", "text/plain");
        response.write("x".repeat(200_000));
        // This one never ends, which keeps nobody from reading it.
        if (request.url !== "/endless") response.end();
      },
    });
    // Reads the body of the first answer last, after the other requests, and takes a single chunk
    // of the endless one. Waiting for the end of that one would hang the test.
    const seen = await page.frame.evaluate(`(async () => {
      const form = new FormData();
      form.set("file", new Blob(["1234"]));
      const answer = await fetch("/long", { method: "POST", body: form, headers: { "X-One": "1" } });
      const xhr = new XMLHttpRequest();
      xhr.open("GET", "/xhr");
      xhr.setRequestHeader("X-Two", "2");
      await new Promise((loaded) => { xhr.onload = loaded; xhr.send() });
      const reader = (await fetch("/endless")).body.getReader();
      return [(await answer.text()).length, xhr.responseText.length, (await reader.read()).done];
    })()`);
    // The page gets both bodies whole, although the window is told a shortened text. The false
    // means that the endless answer gave a chunk and is still open.
    expect(seen).toEqual([200_000, 200_000, false]);

    // Of the 200,000 characters the first 102,400 are told, which is 100 times 1,024, followed by
    // the mark.
    const responseBody = { kind: "text", text: `${"x".repeat(102_400)}…[truncated]`, contentType: "text/plain" };
    // Three requests start but two end, as the endless one has no end to report.
    await expect
      .poll(async () => (await page.told("tarn:network")).filter(({ phase }) => phase === "end"))
      .toMatchObject([
        { status: 200, ok: true, responseBody },
        { status: 200, ok: true, responseBody },
      ]);
    // Header names given to fetch keep their spelling, while those set on the XMLHttpRequest come
    // in lower case. The file is told by its size, four bytes for "1234", and not by its content.
    expect((await page.told("tarn:network")).filter(({ phase }) => phase === "start")).toMatchObject([
      {
        method: "POST",
        url: "/long",
        requestHeaders: { "X-One": "1" },
        requestBody: { kind: "formdata", entries: [["file", "[Blob 4B]"]] },
      },
      { method: "GET", url: "/xhr", requestHeaders: { "x-two": "2" }, requestBody: null },
      { method: "GET", url: "/endless" },
    ]);
  });

  test("counts how much of it changes, without what the window draws there, and only while that is wanted", async () => {
    // Both elements have an id, so the loop below changes each of them 50 times. Of these 100
    // changes the 50 on the paragraph count, and those on the pointer do not.
    const page = await pages.open("<p id=own></p><i id=__tarnAgentPointer></i>");
    const change =
      "for (const element of document.querySelectorAll('[id]')) for (let i = 0; i < 50; i++) element.title = i";
    await page.frame.evaluate(change);
    // Waits for the first count before capturing is turned off, so that it cannot run together
    // with what follows.
    await expect.poll(() => page.told("tarn:dom-mutated")).toMatchObject([{ count: 50 }]);
    await page.run("browser_capture_active", { active: false });
    await page.frame.evaluate(change);
    await page.run("browser_capture_active", { active: true });
    // A single change after capturing is on again. A count of 1 shows that the 50 made in between
    // were dropped and not saved up.
    await page.frame.evaluate("own.title = ''");
    await expect.poll(() => page.told("tarn:dom-mutated")).toMatchObject([{ count: 50 }, { count: 1 }]);
  });

  const gone = "node not found or detached";
  test("answers what the window asks", async () => {
    const page = await pages.open("<p>");
    // The rows run in this order on one page. Without a uid the node query starts at the root,
    // while the styles query finds nothing. An attribute value of 201 characters comes back as 200
    // and an ellipsis. The last row asks for a name that every plain object inherits, which must
    // not pass for a command.
    const asked: [command: string, args: Record<string, unknown>, success: boolean, data: unknown][] = [
      [
        "browser_dom_node",
        {},
        true,
        { node: { uid: "root", tag: "html", childCount: 2, children: [{ tag: "head" }, { tag: "body" }] } },
      ],
      ["browser_dom_styles", {}, false, `Styles query failed: ${gone}`],
      ["browser_dom_styles", { uid: "root" }, true, { styles: { display: "block" } }],
      ["browser_dom_delete", { uid: "root" }, false, "Delete failed: refusing to delete <html> or <body>"],
      ["browser_dom_set_attribute", { uid: "root", name: "" }, false, "setAttribute failed: attribute name required"],
      [
        "browser_dom_set_attribute",
        { uid: "root", name: "lang", value: "x".repeat(201) },
        true,
        { node: { attributes: { lang: `${"x".repeat(200)}…` } } },
      ],
      ["browser_eval", { expr: "var total = 1 + 1; total" }, true, { value: { kind: "primitive", value: "2" } }],
      ["browser_eval", { expr: "Promise.reject(new Error('no'))" }, false, "no"],
      ["browser_storage_delete", { scope: "indexedDB" }, false, "Storage delete failed: Unknown scope: indexedDB"],
      ["toString", {}, false, "Unknown command: toString"],
    ];
    for (const [command, args, success, data] of asked) {
      // The command is given as the message of the assertion, so a failure names the row.
      expect(await page.run(command, args), command).toMatchObject({ success, data });
    }
  });

  test("lets the person change an element, which keeps its name until it is replaced", async () => {
    const page = await pages.open("<main><b>old</b></main>");
    const nodes = async (uid: string) =>
      (await page.run("browser_dom_node", { uid })).data as { node: { children: { uid: string }[] } };
    // The root's children are head and body in this order, hence the index 1.
    const body = (await nodes("root")).node.children[1]!.uid;
    const main = (await nodes(body)).node.children[0]!.uid;
    // Without a kind the html replaces what is inside the element. The element itself stays, and
    // so does its uid.
    expect(await page.run("browser_dom_set_html", { uid: main, html: "<b>new</b>" })).toMatchObject({
      data: { uid: main },
    });
    expect(await page.run("browser_dom_html", { uid: main })).toMatchObject({
      data: { outer: "<main><b>new</b></main>" },
    });
    // Replacing the outer html takes the element out of the page. Its uid then leads to a detached
    // node, which the last read reports as an error.
    expect(await page.run("browser_dom_set_html", { uid: main, kind: "outer", html: "<p>" })).toMatchObject({
      data: { replaced: true },
    });
    expect(await page.run("browser_dom_html", { uid: main })).toMatchObject({ data: `HTML read failed: ${gone}` });
  });

  test("finds the one element that somebody commented on, and lights it up", async () => {
    const page = await pages.open("<b style='outline: red solid 1px'>Pay  now</b><i>Twice</i><i>Twice</i>");
    // The comment carries token=old while the page is at token=new. It is still found below, so a
    // different token does not make it another page.
    const url = `${page.frame.url()}?token=`;
    await page.frame.evaluate("history.replaceState(null, '', '?token=new')");
    const locate = async (comment: object) =>
      (await page.run("browser_comment_locate", { url: `${url}old`, ...comment })).data;
    const unavailable = "Selected element is unavailable in this session";
    // Two elements fit both selector and text, and an ambiguous match counts as none.
    expect(await locate({ selector: "i", text: "Twice" })).toBe(unavailable);
    // This selector does not parse. It gets the same answer as a missing element instead of a
    // syntax error.
    expect(await locate({ selector: "b:(", text: "Pay now" })).toBe(unavailable);
    expect(await locate({ selector: "b", text: "Pay now", url: new URL("/other", url).href })).toBe(unavailable);
    const secret = "<code id=session-list>Ann</code>";
    await page.frame.evaluate(`document.body.insertAdjacentHTML("beforeend", "${secret}")`);
    // The comment holds a placeholder for the text of this element, so it is found although the
    // page shows something else.
    expect(await locate({ selector: "#session-list", text: "[redacted]" })).toEqual({ found: true });
    const outline = () => page.frame.evaluate("document.querySelector('b').style.outline");
    // The second call comes while the first highlight may still be showing. The outline has to
    // return to the page's own 1px, not to the 3px of the first highlight.
    for (const _ of ["once", "again"])
      expect(await locate({ selector: "b", text: "Pay now" })).toEqual({ found: true });
    expect(await outline()).toContain("3px");
    await expect.poll(outline).toBe("red solid 1px");
  });

  test("shows and clears what it keeps in the browser", async () => {
    const page = await pages.open("<p>");
    await page.frame.evaluate(
      "localStorage.setItem('a', '1'); sessionStorage.setItem('b', '2'); document.cookie = 'c=%203'; document.cookie = 'd=4'",
    );
    const localStorage = [{ key: "a", value: "1" }];
    const cookies = [
      { key: "c", value: " 3" },
      { key: "d", value: "4" },
    ];
    const sessionStorage = [{ key: "b", value: "2" }];
    // The cookie was written as %203 and is told decoded, as a space and a 3.
    expect((await page.run("browser_storage")).data).toMatchObject({ localStorage, sessionStorage, cookies });
    await page.run("browser_storage_clear", { scope: "localStorage" });
    // The answer to a deletion holds all three stores as they are now, so it also shows the effect
    // of the clearing before it.
    expect((await page.run("browser_storage_delete", { scope: "cookies", key: "c" })).data).toMatchObject({
      localStorage: [],
      sessionStorage,
      cookies: cookies.slice(1),
    });
  });

  // Control opens the tab in the background, and Shift with it brings the tab to the front. An
  // empty list means that no tab is asked for, because the page prevented the click's default.
  test.each<[what: string, link: string, modifiers: ("Control" | "Shift")[], opened: { background: boolean }[]]>([
    ["a link to a new tab", "target=_blank", [], [{ background: false }]],
    ["a link that is opened aside", "", ["Control"], [{ background: true }]],
    ["a link that is opened aside and in front", "", ["Control", "Shift"], [{ background: false }]],
    ["a link that the page handles itself", "target=_blank onclick='event.preventDefault()'", [], []],
  ])("makes a tab of the preview of %s", async (_what, link, modifiers, opened) => {
    const page = await pages.open(`<a href="/next" ${link}>next</a>`);
    await page.frame.locator("a").click({ modifiers });
    // The answer itself does not matter. Awaiting it gives a message about a tab time to arrive,
    // without which the empty list would prove nothing.
    await page.run("browser_storage");
    expect(await page.told("tarn:open-tab")).toMatchObject(
      opened.map((tab) => ({ ...tab, url: `${page.frame.url()}next` })),
    );
  });

  test("leaves other sites to windows of their own, and stays where it is", async () => {
    const page = await pages.open("<button onclick=\"location.href = 'http://localhost:1/login'\">Sign in</button>");
    // The wait starts together with the click, so a popup that opens at once is not missed.
    const [popup] = await Promise.all([page.window.waitForEvent("popup"), page.frame.locator("button").click()]);
    // Nothing is expected to answer at that address, so the popup may show the browser's error
    // page instead.
    await expect.poll(() => popup.url()).toMatch(/localhost:1|chrome-error/);
    expect(await page.run("browser_eval", { expr: "document.body.innerText" })).toMatchObject({
      data: { value: { value: "Sign in" } },
    });
    expect(await page.frame.evaluate("open('/next')")).toBe(null);
    // The one tab comes from the call of open above. The popup for the other site is not told as a
    // tab.
    expect(await page.told("tarn:open-tab")).toHaveLength(1);
  });

  test("saves what it makes itself, and leads to the other apps of its thread", async () => {
    const page = await pages.open(
      `<a download="hats.csv" href="data:text/csv,a">Export</a><a href="http://localhost:1/admin">Admin</a>
      <x-help></x-help><script>document.querySelector("x-help").attachShadow({ mode: "open" }).innerHTML =
        "<a href='http://localhost:1/help' target=_blank>Help</a>"</script>`,
    );
    // Makes the origin of both the Admin and the Help link known as an app of the thread. That is
    // why neither is treated like the foreign site in the test before.
    await page.send({ type: "tarn:apps", apps: ["http://localhost:1"] });
    const [download] = await Promise.all([
      page.window.waitForEvent("download"),
      page.frame.getByText("Export").click(),
    ]);
    expect(download.suggestedFilename()).toBe("hats.csv");
    // This link lives in a shadow root. To a listener outside of it the click's target is the host
    // element, and the link shows up in the composed path.
    await page.frame.getByText("Help").click();
    await expect.poll(() => page.told("tarn:open-tab")).toMatchObject([{ url: "http://localhost:1/help" }]);
    // Nobody answers there, but it is the frame that asked.
    const asked = page.window.waitForEvent("requestfailed", (request) => request.url() === "http://localhost:1/admin");
    await page.frame.getByText("Admin").click();
    // The request came from a frame directly below the window's main frame, so the preview itself
    // went there and no popup did.
    expect((await asked).frame().parentFrame()).toBe(page.window.mainFrame());
  });

  test("takes no keys from the person while they look elsewhere, though it believes so", async () => {
    const page = await pages.open("<input id=one><input id=two>", { init: { background: true } });
    // Focusing the same input twice gives one focusin, and moving on gives a focusout first, just
    // as with real focus. Yet the active element stays the body throughout.
    const heard = await page.frame.evaluate(`(() => {
      const heard = [];
      for (const type of ["focusin", "focusout"]) addEventListener(type, ({ target }) => heard.push(type + " " + target.id));
      for (const input of [one, one, two]) input.focus();
      return [...heard, document.activeElement.tagName];
    })()`);
    expect(heard).toEqual(["focusin one", "focusout one", "focusin two", "BODY"]);
    // Once the preview is no longer in the background, the same kind of call moves the real focus.
    await page.send({ type: "tarn:background", background: false });
    await page.run("browser_eval", { expr: "two.focus()" });
    expect(await page.frame.evaluate("document.activeElement.id")).toBe("two");
  });

  test("takes the keyboard only once the person is in it", async () => {
    const page = await pages.open("<input id=one><input id=two>");
    // Focuses and reads the active element within one expression, so nothing can move the focus in
    // between.
    const focus = async () => (await page.run("browser_eval", { expr: "two.focus(); document.activeElement.id" })).data;
    expect(await focus()).toEqual({ value: { kind: "primitive", value: "" } });
    // A real click puts the person into the frame. After it the same call moves the focus on to
    // the second input.
    await page.frame.locator("#one").click();
    expect(await focus()).toEqual({ value: { kind: "primitive", value: "two" } });
  });
});
