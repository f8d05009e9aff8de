/*
 * Runs agent steps in pages opened from small pieces of HTML, and checks both what a step answers
 * and what the page noticed of it. Most cases are rows of one table: the HTML is opened, the step
 * is run, and then an expression is evaluated in the same frame, where handlers have left their
 * trace in a global such as heard. The tests after the table cover what one step can't show:
 * waiting on requests, cancelling, the way the focus moves from press to press, and where the
 * pointer starts after a reload.
 */
import { expect, test } from "vitest";
import { describeWith } from "#test/machine.ts";
import { previewedPages } from "#test/previewed-page.ts";

/**
 * A key without an effect of its own still counts as a success, so this part of the detail is what
 * tells such a press from one that sent a form or closed a dialog.
 */
const ONLY_EVENTS = { detail: expect.stringContaining("nothing else was done") };
const COVERED = "Target is covered or outside the viewport.";

describeWith("Chromium", "an agent in a previewed page", () => {
  const pages = previewedPages();

  // A step that works answers with an object, and one that fails with a string that starts with
  // "Preview action failed:". The expression in after has to give exactly true, so a row that ends
  // in a bare "heard" needs a handler that stores a boolean. Where the handler must not have run,
  // the rows ask for window.heard, because the bare name would throw if nothing had ever set it. A
  // row without after checks the answer alone.
  const cases: [what: string, html: string, step: Record<string, unknown>, data: unknown, after?: string][] = [
    [
      "clicks what lies at the middle of a button",
      "<button onclick='heard = event.target.tagName'><b>Save</b></button>",
      { kind: "click", selector: "button" },
      {},
      "heard === 'B'",
    ],
    [
      "clicks a drawing",
      "<svg id=dot onclick='heard = event.detail'><circle r=50 cx=75 cy=75 /></svg>",
      { kind: "click", selector: "#dot" },
      {},
      "heard === 1",
    ],
    [
      "clicks a link that goes over two lines",
      "<p style='width: 9em'>Please read all <a href='#terms'>of our terms</a></p>",
      { kind: "click", selector: "a" },
      {},
      "location.hash === '#terms'",
    ],
    [
      "clicks a button that draws itself anew when it is pressed",
      "<button onmousedown='this.innerHTML = `<b>Saving</b>`' onclick='heard = true'><b>Save</b></button>",
      { kind: "click", selector: "button" },
      {},
      "heard",
    ],
    [
      "clicks a button that moves aside before the pointer is there",
      "<body onmousemove='save.style.marginTop = `90px`'><button id=save onclick='heard = true'>Save</button>",
      { kind: "click", selector: "button" },
      {},
      "heard",
    ],
    [
      "opens a list that opens as soon as the mouse is pressed, as those of many kits do",
      `<button>Size</button><script>
        const [button] = document.getElementsByTagName("button");
        const heard = [];
        for (const type of ["pointermove", "pointerdown", "mousedown", "pointerup", "mouseup", "click"]) {
          button.addEventListener(type, (event) => heard.at(-1) === type || heard.push(type));
        }
        button.addEventListener("pointerdown", (event) => event.pointerType === "mouse" && event.preventDefault());
      </script>`,
      { kind: "click", selector: "button" },
      {},
      "heard.join() === 'pointermove,pointerdown,pointerup,click'",
    ],
    [
      "clicks a button that stands in a component of its own, by its words",
      `<buy-now>Buy <b>now</b></buy-now><script>
        const root = document.querySelector("buy-now").attachShadow({ mode: "open" });
        root.innerHTML = "<button><slot></slot></button>";
        onclick = (event) => { heard = event.composedPath().includes(root.firstChild) };
      </script>`,
      { kind: "click", selector: 'role=button[name="buy now"]' },
      {},
      "heard",
    ],
    [
      "finds the text of a component",
      `<price-tag></price-tag><script>
        document.querySelector("price-tag").attachShadow({ mode: "open" }).innerHTML = "<style>p { color: red }</style><p>12 €</p>";
      </script>`,
      { kind: "assert", text: "12 €", ms: 200 },
      { detail: 'Found text "12 €"' },
    ],
    [
      "is not held up by a question of the page, and hears of it",
      "<button onclick='heard = confirm(`Delete it?`)'>Delete</button>",
      { kind: "click", selector: "button" },
      { detail: `The page's confirm("Delete it?") was dismissed.` },
      "heard === false && /native code/.test(confirm)",
    ],
    [
      "clicks nothing that is disabled",
      "<fieldset disabled><button onclick='heard = true'>Save</button></fieldset>",
      { kind: "click", selector: "button" },
      "Preview action failed: This is disabled: a person could not use it now.",
      "!window.heard",
    ],
    [
      "types nothing into what can only be read",
      "<input value=old readonly>",
      { kind: "type", selector: "input", value: "new" },
      "Preview action failed: This field is read-only.",
      "document.querySelector('input').value === 'old'",
    ],
    [
      "checks a box by the words of its label",
      "<label><input type=checkbox style='opacity: 0; position: absolute'><span>News</span></label>",
      { kind: "check", selector: "text=News" },
      {},
      "document.querySelector('input').checked",
    ],
    [
      "sends a key as browsers name it, and says when nothing came of it",
      "<script>onkeydown = ({ key, code }) => { heard = key + code }</script>",
      { kind: "press", keys: "Space" },
      ONLY_EVENTS,
      "heard === ' Space'",
    ],
    [
      "clicks nothing behind a dialog",
      "<button onclick='heard = true'>Save</button><div style='position: fixed; inset: 0'></div>",
      { kind: "click", selector: "button" },
      `Preview action failed: ${COVERED} Observe the foreground dialog or overlay before retrying.`,
      "!window.heard",
    ],
    [
      "scrolls to what a panel hides, also where the app scrolls slowly",
      "<div style='height: 90px; overflow: auto; scroll-behavior: smooth'><p style='height: 9999px'><button onclick='heard = true'>Last</button></div>",
      { kind: "click", selector: "text=last" },
      {},
      "heard",
    ],
    [
      "types into a field that a framework watches",
      `<input value=old oninput='heard = seen !== this.value'><script>
        let seen = "old";
        const input = document.querySelector("input");
        const { get, set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value");
        Object.defineProperty(input, "value", { get, set(value) { seen = value; set.call(this, value) } });
      </script>`,
      { kind: "type", selector: "input", value: "new" },
      {},
      "heard && input.value === 'new'",
    ],
    [
      "types over the text of an editor",
      "<div contenteditable><b>old</b></div>",
      { kind: "type", selector: "div", value: "new" },
      {},
      "document.querySelector('div').innerHTML === 'new'",
    ],
    [
      "does not call a date typed that the browser refuses",
      "<input type=date>",
      { kind: "type", selector: "input", value: "1 May" },
      'Preview action failed: A field of the type "date" does not take this text. It is empty now.',
    ],
    [
      "chooses an option by what it says",
      "<select onchange='heard = this.value'><option>A<option value=b> Bee </select>",
      { kind: "selectOption", selector: "select", label: "Bee" },
      {},
      "heard === 'b'",
    ],
    [
      "chooses no option that is not there",
      "<select><option>Small<option>Large</select>",
      { kind: "selectOption", selector: "select", label: "Medium" },
      'Preview action failed: select option not found. It has: "Small", "Large"',
    ],
    [
      "checks a box by its label",
      "<label>Terms <input type=checkbox id=box></label>",
      { kind: "check", selector: "label" },
      {},
      "box.checked",
    ],
    [
      "notices a box that does not stay checked",
      "<input type=checkbox onchange='setTimeout(() => { this.checked = false })'>",
      { kind: "check", selector: "input" },
      "Preview action failed: The page ignored or reverted the requested checkbox state.",
    ],
    [
      "unchecks no radio button",
      "<input type=radio checked>",
      { kind: "check", selector: "input", checked: false },
      "Preview action failed: A radio cannot be unchecked; select another option in its group.",
    ],
    [
      "hovers over what opens by a script",
      "<button onmouseenter='heard = true'>Menu</button>",
      { kind: "hover", selector: "button" },
      {},
      "heard",
    ],
    [
      "sends a form with Enter",
      "<form onsubmit='event.preventDefault(); heard = true'><input id=text></form><script>text.focus()</script>",
      { kind: "press", keys: "Enter" },
      {},
      "window.heard",
    ],
    [
      "sends no form from a text of several lines",
      "<form onsubmit='event.preventDefault(); heard = true'><textarea id=text></textarea></form><script>text.focus()</script>",
      { kind: "press", keys: "Enter" },
      ONLY_EVENTS,
      "!window.heard",
    ],
    [
      "closes a dialog with Escape",
      "<dialog id=ask>Sure?</dialog><script>ask.showModal()</script>",
      { kind: "press", keys: "Escape" },
      {},
      "!ask.open",
    ],
    [
      "presses keys together",
      "<body onkeydown='heard = [event.key, event.ctrlKey, event.shiftKey, event.altKey].join()'>",
      { kind: "press", keys: "Control+Shift+K" },
      ONLY_EVENTS,
      "heard === 'K,true,true,false'",
    ],
    [
      "scrolls a list to its end",
      "<div style='height: 90px; overflow: auto'><p id=row style='height: 190px; margin: 0'></div>",
      { kind: "scroll", selector: "#row", to: "bottom" },
      { detail: "container now at x=0/0 y=100/100 (end reached)" },
    ],
    ["gives the value of a script", "<p>", { kind: "evaluate", expression: "Promise.resolve(1 + 1)" }, { value: "2" }],
    [
      "gives no more of a value than asked for",
      "<p>",
      { kind: "evaluate", expression: "['long']", result_limit: 3 },
      { value: '["l\n… [truncated]' },
    ],
    [
      "leaves going elsewhere to the window",
      "<p>",
      { kind: "goto", url: "http://localhost/" },
      "Preview action failed: unsupported preview step: goto",
    ],
    [
      "finds a text that is yet to come",
      "<p id=note><script>setTimeout(() => { note.innerHTML = 'All <b>saved</b>' }, 300)</script>",
      { kind: "assert", text: "all saved" },
      { detail: 'Found text "all saved"' },
    ],
    [
      "tells which text there is instead",
      "<button>Save draft</button><p>Nothing else",
      { kind: "assert", text: "Draft saved", ms: 200 },
      'Preview action failed: assert failed after 200ms: expected to find text "Draft saved". Closest text actually on the page: "Save draft".',
    ],
    [
      "tells what the page says where nothing is like the text",
      "<p>Sign in</p>",
      { kind: "assert", text: "Order", ms: 200 },
      expect.stringContaining('It currently reads: "Sign in…"'),
    ],
    [
      "checks the state of a control",
      "<input value=ann disabled>",
      { kind: "assert_state", selector: "input", value: "an", match: "contains", enabled: false },
      { detail: expect.stringMatching(/^Verified /) },
    ],
    [
      "takes no missing control for one in some state",
      "<p>",
      { kind: "assert_state", selector: "input", checked: false, ms: 1 },
      expect.stringMatching(/^Preview action failed: Expected .*; observed {"count":0,"elements":\[]}$/),
    ],
    [
      "checks that nothing is there",
      "<p>",
      { kind: "assert_state", selector: "input", count: 0 },
      { detail: expect.stringMatching(/^Verified /) },
    ],
    [
      "tells no password that it sees",
      "<input type=password value=hunter2>",
      { kind: "assert_state", selector: "input", value: "", ms: 1 },
      expect.stringContaining('"value":"[redacted]"'),
    ],
    [
      "notices a state that does not last",
      "<p id=note>Saved<script>setTimeout(() => { note.textContent = 'Failed' }, 500)</script>",
      { kind: "assert_state", selector: "#note", text: "Saved", for_ms: 20_000 },
      expect.stringMatching(/^Preview action failed: State reversed after \d+ms: .*Failed/),
    ],
    [
      "checks an expression",
      "<p>",
      { kind: "assert_state", expression: "document.title === '' // yet" },
      { detail: expect.stringMatching(/^Verified /) },
    ],
    [
      "refuses an expression beside a selector",
      "<p>",
      { kind: "assert_state", expression: "true", selector: "p" },
      "Preview action failed: assert_state needs expression alone, or selector with expected state fields",
    ],
    [
      "explains what it waited for in vain",
      "<button hidden>Save</button>",
      { kind: "wait", selector: "button", ms: 1 },
      expect.stringMatching(/waited 1ms and no visible element matched: button\n {2}- 1 element\(s\) DO match/),
    ],
    [
      "waits no longer than a page needs that does nothing",
      "<p>",
      { kind: "wait", for: "quiet", ms: 20_000 },
      { detail: expect.stringMatching(/^page settled after \d+ms \(nothing happened\)$/) },
    ],
  ];
  test.each(cases)("%s", async (_what, html, step, data, after = "true") => {
    const page = await pages.open(html);
    // With toEqual, a row that expects {} also fails when a detail comes back, so it shows as well
    // that no question of the page was dismissed on the way.
    expect((await page.run("browser_agent_step", { step })).data).toEqual(data);
    // Evaluated as soon as the step has answered, without polling. An effect that came later would
    // fail the row, so a step has to be done with its work when it answers.
    expect(await page.frame.evaluate(after)).toBe(true);
  });

  // Uses two requests: /soon gets its answer after 500 ms, and /never gets none. The first wait
  // has to outlast the request and then settle, and the second has to give up at its own limit and
  // name what is still open.
  test("waits until the page has an answer, and tells what a busy one is busy with", async () => {
    const page = await pages.open("<p>", {
      answer(request, response) {
        // A request for another address that comes here is left without an answer, and that is
        // what keeps /never in flight.
        if (request.url === "/soon") setTimeout(() => response.end(), 500);
      },
    });
    // Takes the limit in milliseconds and gives just the data, as both waits differ in nothing
    // else.
    const wait = (ms: number) =>
      page.run("browser_agent_step", { step: { kind: "wait", for: "quiet", ms } }).then(({ data }) => data);
    // The void keeps the promise of fetch from being the result. Without it, evaluate would wait
    // for the answer itself: the request would be over before the step starts, and the later one
    // for /never would hang the test.
    await page.frame.evaluate("void fetch('/soon')");
    // The 20 seconds are a limit and not the time it takes. The pattern ends right after "ms", so
    // the ending "(nothing happened)", which the table expects for an idle page, would fail here:
    // the request must have been noticed.
    expect(await wait(20_000)).toEqual({ detail: expect.stringMatching(/^page settled after \d+ms$/) });
    await page.frame.evaluate("void fetch('/never')");
    // One request in flight means that /never is counted and that /soon, which has been answered,
    // no longer is. Both times differ from run to run, so the pattern takes any number for them.
    expect(await wait(500)).toEqual({
      detail: expect.stringMatching(/^still busy after 500ms \(1 request\(s\) in flight, last DOM change \d+ms ago\)$/),
    });
  });

  // Waits for a button that the page doesn't have, with a limit of 20 seconds, so that the step is
  // still busy when the cancel arrives.
  test("stops when it is told to", async () => {
    const page = await pages.open("<p>");
    const step = { kind: "wait", selector: "button", ms: 20_000 };
    // Sent as a plain message, since the test must go on to the cancel without waiting for the
    // result of the step.
    await page.send({ type: "tarn:browser-command", commandId: "one", command: "browser_agent_step", args: { step } });
    // Carries the same commandId as the command, which is how the two belong together.
    await page.send({ type: "tarn:browser-cancel", commandId: "one" });
    // The result comes as a message of its own at some later time, hence the poll. The list has to
    // match in length too, so the cancelled command must have told one result, and that a failure.
    await expect
      .poll(() => page.told("tarn:browser-result"))
      .toMatchObject([{ data: "Preview action failed: Preview command cancelled" }]);
  });

  // Runs the same steps with the bridge told that it is in the background and without that, and
  // expects the same events in the same order. A page should see no difference when the person is
  // working elsewhere.
  test.each([true, false])("moves the focus with each press, the person elsewhere: %s", async (background) => {
    // Each element stands for one case: a field in a form that must not be sent, a button that
    // Enter should press, a text inside a paragraph with tabindex -1, a heading that takes no
    // focus, and a field that prevents the default of mousedown. The listeners for focusin and
    // focusout are on the window, which works because these two events bubble.
    const html = `<form onsubmit="event.preventDefault(); heard.push('submit')"><input id=a></form>
      <button id=b onclick="heard.push('b')">B</button><p id=c tabindex=-1><i>C</i></p><h1>D</h1>
      <input id=e onmousedown="event.preventDefault()"><script>
        heard = [];
        for (const type of ["focusin", "focusout"]) addEventListener(type, ({ target }) => heard.push(type + " " + target.id));
      </script>`;
    const page = await pages.open(html, { init: { background } });
    // A real click, unlike those of the agent, gives the frame the focus of the browser. It comes
    // before the steps, and heard is not emptied after it, so it must not add an event of its own.
    if (!background) await page.frame.locator("body").click();
    const run = (step: object) => page.run("browser_agent_step", { step });
    // The order matters, since each step starts from the focus that the one before it left. Enter
    // comes while the button has the focus, so it has to press the button and not send the form.
    await run({ kind: "type", selector: "#a", value: "x" });
    await run({ kind: "click", selector: "#b" });
    await run({ kind: "press", keys: "Enter" });
    for (const selector of ["i", "h1", "#e"]) await run({ kind: "click", selector });
    // Typing gives "focusin a". The click on the button gives "focusout a,focusin b,b", and Enter
    // adds the second "b". The click on the i goes up to its paragraph: "focusout b,focusin c".
    // The heading has nothing around it that takes the focus, so there is just "focusout c". The
    // last field adds nothing, because it prevented the default of mousedown. No "submit" is in
    // the list.
    expect(await page.frame.evaluate("heard.join()")).toBe(
      "focusin a,focusout a,focusin b,b,b,focusout b,focusin c,focusout c",
    );
  });

  // The two buttons lie about 400 pixels apart, so the horizontal position alone tells where a
  // movement began and where it ended. The test goes to A, then to B, reloads the page and goes to
  // A again.
  test("moves a pointer that the page feels and the person sees, from where it was on the page before", async () => {
    const page = await pages.open(
      "<style>button { position: fixed; top: 0 }</style><button>A</button><button style='left: 400px'>B</button>",
      { init: { background: true } },
    );
    // Collects the horizontal position of each mousemove that reaches the window, in the order in
    // which they come.
    await page.frame.evaluate("at = []; onmousemove = ({ clientX }) => at.push(clientX)");
    // A focus step brings the pointer to its element without pressing it, so what is recorded
    // comes from the approach alone.
    const reach = (name: string) =>
      page.run("browser_agent_step", { step: { kind: "focus", selector: `text=${name}` } });
    await reach("A");
    // splice(0) hands over what was collected and empties the list in one go.
    const first = (await page.frame.evaluate("at.splice(0)")) as number[];
    // The first movement is still far to the right of A and the last one is on it, so the page
    // felt a way across and not a single jump to the target.
    expect(first[0]).toBeGreaterThan(300);
    expect(first.at(-1)).toBeLessThan(30);
    await reach("B");
    // The page feels events, but the person sees this drawing, so it is checked apart from them.
    // Its left is a text such as "412px", from which parseFloat takes the number. B begins at 400,
    // so a pointer on its middle lies beyond that.
    const arrow = page.frame.locator("#__tarnAgentPointer");
    expect(await arrow.isVisible()).toBe(true);
    expect(await arrow.evaluate(({ style }) => Number.parseFloat(style.left))).toBeGreaterThan(400);

    // Starts to listen before the reload is asked for. Set up afterwards, it could miss the
    // navigation and wait in vain.
    const next = page.window.waitForEvent("framenavigated");
    // The reload may tear down the page while evaluate is still waiting for its answer. That
    // rejection is expected here and says nothing about the test.
    await page.frame.evaluate("location.reload()").catch(() => {});
    await next;
    await page.frame.waitForFunction("document.readyState === 'complete'");
    // The new document has lost the scripts' state and the listener of the old one, so the bridge
    // is started again and the recording is set up anew. The place of the pointer has to come
    // through all this.
    await page.send({ type: "tarn:bridge-init" });
    await page.frame.evaluate("at = []; onmousemove = ({ clientX }) => at.push(clientX)");
    await reach("A");
    // A lies at the far left, yet the first movement has to be beyond 390, near B, where the
    // pointer was left before the reload. The earlier bound of 300 would not tell this from a
    // fresh start. It is a little under 400, which leaves room for a first movement that already
    // heads for A.
    expect(((await page.frame.evaluate("at")) as number[])[0]).toBeGreaterThan(390);
  });
});
