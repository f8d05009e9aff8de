/*
 * Drives the built page in Chromium while a scripted bridge plays the controller: it answers the
 * page's requests and lets a test send items on the streams that the page opens. A test first
 * shapes the shared runs and title, then calls open, then feeds events to ended runs with replay
 * and to the working run with play. The default answer to conversation.load reads runs and title
 * at each request, so changing them is how a test changes what a later load finds. For the same
 * reason a test changes them, or bridge.answers, before it sends the item that makes the page ask
 * again. Expectations are read from what is drawn, from the scroll position and from the requests
 * that the bridge has collected.
 */
import type { Locator, Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { LocalThreadComment } from "#ipc/comments.ts";
import { DISK_FULL_HOLDS_RUN } from "#shared/disk-full.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { listedThread } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { model, providerStatus } from "#test/provider-records.ts";
import { answeredRun, streamedText } from "#test/recorded-runs.ts";
import {
  fail,
  type ScriptedAnswers,
  type ScriptedBridge,
  type ScriptedStream,
  scriptedBridge,
} from "#test/scripted-bridge.ts";
import { selectText } from "#test/select-text.ts";
import { keepSubmission } from "../shell/services/prompt-storage/fixtures/kept-submission.ts";

/**
 * Shaped like a UUID, as the ids from runId are. It also stands in the page's address and in the
 * data-thread-pane attribute by which tests find the pane.
 */
const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
/**
 * Gives a readable number the shape of a UUID: 3 becomes 00000000-0000-4000-8000-000000000003. The
 * tests also take ids for projects, comments, goals and second threads from it, so a new number
 * must not meet one that the same test uses for something else. Numbers 1 and 2 belong to the runs
 * that beforeEach makes.
 */
const runId = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, "0")}`;
/**
 * The id of the run that works. The helpers run, play and turn all fall back on it, so a test that
 * makes its own row of runs together with a working one has to leave out number 3.
 */
const live = runId(3);
/**
 * Tests that reload the page or open the new-thread dialog put this into the answer to
 * projects.list, because the default answer is an empty list. Its id is the projectId in the kept
 * submissions further down.
 */
const project = {
  id: runId(8),
  name: "shop",
  slug: "shop",
  path: "/shop",
  kind: "folder" as const,
  remoteHost: null,
  isDefault: true,
};

describeWith("Chromium", "a thread's page", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;
  /** The thread's runs as the controller has them, newest first. */
  let runs: ConversationRun[];
  // Read when the page loads the conversation, not when open is called, so an assignment in the
  // middle of a test shows at the next load.
  let title: string;

  // Counts back from the moment of the call: at(0.5) is thirty seconds ago, and a negative number
  // lies ahead of now.
  const at = (minutes: number) => new Date(Date.now() - 60_000 * minutes);
  // Tests add to runs, replace its items and change the title, so both are made anew each time.
  // The order is newest first: run 2, sent 20 minutes ago, stands before run 1, sent 24 minutes
  // ago. Tests that write to runs[0] or runs[1] count on that order.
  beforeEach(() => {
    title = "Shipping charged twice after a country change";
    runs = [
      conversationRun({
        id: runId(2),
        prompt:
          "Customers pay for shipping twice when they change the country at checkout. It happens on staging with a Norwegian address. Find out why and fix it.",
        submittedAt: at(20),
        wallDurationMs: 252_000,
      }),
      conversationRun({
        id: runId(1),
        prompt: "Where is the price for shipping worked out?",
        submittedAt: at(24),
        wallDurationMs: 6_000,
      }),
    ];
  });

  // Has to run before the other helpers, which use the bridge and the page that it assigns.
  // Answers given here replace the defaults because they are spread last; they are needed where
  // the page may ask during its first load. An answer that matters only later can be set on
  // bridge.answers afterwards. It returns without waiting for the thread to be drawn; replay, play
  // and the tests' own waits do that.
  async function open(answers: ScriptedAnswers = {}): Promise<void> {
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () =>
        providerStatus({ codex: { state: "ready", models: [model("codex:one"), model("codex:two")] } }),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD, title }, runs) }),
      ...answers,
    });
    // The inner page is the one being prepared. The outer variable can't be used here, as it gets
    // its value only when app.open has resolved.
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    // Changing the hash moves within the loaded page and does not load it again. The thread id is
    // passed as an argument because the function runs in the browser, where the test's constants
    // don't exist.
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
  }

  // Leaves out closed streams, so after a failure the broken one no longer counts and what remains
  // is what the page has opened since.
  const streams = (kind: string) => bridge.streams.filter(({ spec, closed }) => spec.kind === kind && !closed);
  // The page opens its streams in its own time, so this polls until there is one. It takes the
  // latest, which after a reconnection is the one on which the page now listens.
  async function streamOf(kind: string): Promise<ScriptedStream> {
    await expect.poll(() => streams(kind).length).toBeGreaterThan(0);
    return streams(kind).at(-1)!;
  }
  // Plays an ended run from its first event to its last and closes the stream. It doesn't cause
  // the page to read the run: it waits until the page itself has asked for that very run, and
  // fails if it doesn't. Thus a call is also a check that the run was wanted. Events are numbered
  // from 1.
  async function replay(run: string, events: TarnEvent[]): Promise<void> {
    const isRun = ({ spec }: ScriptedStream) => spec.kind === "replay" && spec.runId === run;
    await expect.poll(() => streams("replay").some(isRun)).toBe(true);
    const stream = streams("replay").find(isRun)!;
    for (const [index, event] of events.entries()) stream.item({ event, seq: index + 1 });
    stream.end();
  }
  // Oldest first, against the order of runs: item 0 is the answer of run 1, item 1 that of run 2.
  const answers = [
    "In src/cart/shipping.ts. applyShipping() runs when the address changes and once more before payment.",
    "The first shipping line was never removed. Each change of country added a line, and the total counts every line it finds.\n\nNow the line is replaced.",
  ];
  // Answers just the two runs from beforeEach, with the same durations as their records, 252 and 6
  // seconds. Runs that a test adds need a replay of their own.
  const replayAll = async () => {
    await replay(runId(2), answeredRun(answers[1]!, 252_000));
    await replay(runId(1), answeredRun(answers[0]!, 6_000));
  };

  // Keeps the id and the time the same whatever the status, so putting run("done") in the place of
  // run("streaming") settles one run instead of adding another.
  const run = (status: ConversationRun["status"], prompt = "Were real orders affected?") =>
    conversationRun({ id: live, status, prompt, submittedAt: at(1) });
  /** Sends the working run's events on the thread's stream. */
  async function play(events: TarnEvent[], from = 1): Promise<void> {
    // Awaited on each call, so that after a broken stream the events go to its successor.
    const stream = await streamOf("thread");
    // A first event numbered 1 means that the run is told from its beginning, which the page hears
    // through an open item. To go on with a run, pass the next number instead: three events from 2
    // are sent as 2, 3 and 4, with no new open item. Numbers may leave a gap, as several tests do,
    // but they should rise.
    if (from === 1) stream.item({ type: "open", runId: live, fromSeq: 0 });
    for (const [index, event] of events.entries())
      stream.item({ type: "event", runId: live, seq: from + index, event });
  }
  /** Tells the page what the lists know of its thread. */
  async function know(fields: Parameters<typeof listedThread>[1]): Promise<void> {
    // The answer has to be in place before the change is announced, since the announcement is what
    // sends the page to ask for it. The current title goes along unless the given fields hold
    // another.
    bridge.answers["threads.get"] = ({ threadId }) => listedThread(1, { id: threadId, title, ...fields });
    (await streamOf("directory")).item({ at: 0, kind: "change", threadId: THREAD });
  }
  // Finds a run by its test id; without an argument, the working one.
  const turn = (id = live) => page.getByTestId(`run-${id}`);
  const composer = () => page.getByRole("textbox", { name: "Message" });
  const requests = () => bridge.requests("runs.submit");
  // Tells whether the reader can really see the element, which Playwright's own notion of visible
  // doesn't cover. It asks what lies at the first and the last row of pixels, one pixel in from
  // the left: for a box from 100 to 120 these are rows 100 and 119. Outside the window nothing is
  // found there, and under another element that one is found, so both count as not seen.
  const isSeen = (text: Locator) =>
    text.evaluate((element) => {
      const { left, top, bottom } = element.getBoundingClientRect();
      return [top, bottom - 1].every((y) => element.contains(document.elementFromPoint(left + 1, y)));
    });

  test("opens at the end of a long thread, and reads what ended as it is wanted", async () => {
    // Runs 28 down to 3, newest first, which together with the two from beforeEach makes 28. Their
    // times fit on behind run 2: run 3 was sent 17 minutes ago, run 2 20 minutes ago.
    const later = Array.from({ length: 26 }, (_, index) => index + 3).reverse();
    runs.unshift(
      ...later.map((n) => conversationRun({ id: runId(n), prompt: `Prompt ${n}`, submittedAt: at(20 - n) })),
    );
    await open();
    // These are runs 28 to 17. The page is expected to read no more than this at first, which the
    // count of 12 turns and the empty list of open replays confirm below.
    for (const n of later.slice(0, 12)) {
      await replay(runId(n), answeredRun(`Answer ${n}. ${"It is long. ".repeat(60)}`, 6_000));
    }
    await page.getByText("Answer 28").waitFor();
    // Polled, because the scroll position settles after the text is in the document.
    await expect
      .poll(() => page.getByText("Answer 28").evaluate((text) => text.getBoundingClientRect().bottom))
      .toBeLessThan(900);
    await expect.poll(() => page.getByTestId(/^run-/).count()).toBe(12);
    expect(streams("replay")).toEqual([]);

    const scroller = page.locator(`[data-thread-pane="${THREAD}"] > div`);
    // Presses the key with the focus in the composer and gives back where the pane then stands,
    // rounded so that fractions of a pixel don't spoil the comparisons.
    const jump = async (key: string) => {
      await composer().press(key);
      return scroller.evaluate((box) => Math.round(box.scrollTop));
    };
    const end = await scroller.evaluate((box) => Math.round(box.scrollTop));
    // Two steps up go from the end to last and on to former, so the positions must fall. Two steps
    // down must then meet the same places in reverse: last, and then the end itself.
    const [last, former] = [await jump("Alt+ArrowUp"), await jump("Alt+ArrowUp")];
    expect([end > last, last > former]).toEqual([true, true]);
    expect([await jump("Alt+ArrowDown"), await jump("Alt+ArrowDown")]).toEqual([last, end]);

    await page.getByRole("button", { name: "Jump to prompt & response 20", exact: true }).press("Enter");
    // A precision of -2 allows a difference of less than 50, so any top between 30 and 130 will
    // do. The tests for links below use the same measure for a turn that was brought to the top of
    // the pane.
    await expect.poll(() => turn(runId(20)).evaluate((run) => run.getBoundingClientRect().top)).toBeCloseTo(80, -2);

    // Run 17 is the earliest of the twelve turns drawn so far. What is loaded next comes in above
    // it, so its top shows whether the view has jumped.
    const earliest = turn(runId(17));
    const top = () => earliest.evaluate((run) => Math.round(run.getBoundingClientRect().top));
    // The map offers the same in its words, which show for the keyboard too.
    await page.getByRole("button", { name: "Keep it open" }).waitFor();
    const showEarlier = page.getByRole("button", { name: "Show earlier" }).first();
    // Playwright scrolls a button into view before it acts on it. Hovering first gets that over
    // with, so that the place measured next is the one from which the click starts.
    await showEarlier.hover();
    const before = await top();
    await showEarlier.click();
    // Runs 16 to 5, the next twelve, with short answers. Their turns grow above the reader while
    // the answers come in.
    for (const n of later.slice(12, 24)) await replay(runId(n), answeredRun(`Answer ${n}. Short.`, 6_000));
    // Asks only that the text be in the document; it lies above the part in view, and its being
    // shown is not the point here.
    await page.getByText("Answer 5. Short.").waitFor({ state: "attached" });
    await expect.poll(top).toBe(before);

    await page.getByRole("button", { name: "Go to the start" }).first().click();
    // Runs 4 and 3 are left without an answer. The count of 28 that follows is about turns, which
    // stand there whether or not their answers have been read.
    await replayAll();
    await page.getByText("Now the line is replaced.").waitFor();
    await expect.poll(() => page.getByTestId(/^run-/).count()).toBe(28);
    expect(
      await page.getByText("Where is the price").evaluate((prompt) => prompt.getBoundingClientRect().top),
    ).toBeLessThan(200);
  });

  test("shows a run as it works, goes on after a broken stream, and settles at its end", async () => {
    runs.unshift(run("streaming"));
    await open();
    await replayAll();
    const words = streamedText("a", "Saved carts are repaired.");
    await play([{ kind: "tool.call", data: { id: "1", name: "Bash", args: { command: "pnpm test" }, startedAt: 0 } }]);
    await turn().getByText("Running tests").waitFor();
    // The tool call was event 1, so these three pieces are 2, 3 and 4. The rest is held back until
    // the stream has been broken.
    await play(words.slice(0, 3), 2);
    await turn().getByText("Saved carts", { exact: true }).waitFor();

    (await streamOf("thread")).fail("transient");
    // The page has to open a new stream by itself and to name the last event that it has, number
    // 4. The optional steps cover the moment when the old stream is closed and no new one is open
    // yet.
    await expect
      .poll(() => (streams("thread").at(-1)?.spec as { cursors?: unknown })?.cursors)
      .toEqual([{ runId: live, fromSeq: 4 }]);
    // Goes on at 5, as the cursor asked. Starting at 1 would announce the run anew and hide
    // whether the page had kept the first pieces.
    await play(words.slice(3), 5);
    // Takes only the closing event of a recorded run, because the text has been sent already.
    await play(answeredRun("", 108_000).slice(-1), 20);
    // The record is settled before the done item goes out, so that a load which follows it finds
    // the final duration: 108,000 ms, shown as 1m 48s.
    runs[0] = { ...run("done"), wallDurationMs: 108_000 };
    (await streamOf("thread")).item({ type: "done", runId: live });
    await turn().getByText("1m 48s").waitFor();
    await turn().getByText("Saved carts are repaired.", { exact: true }).waitFor();
    await expect.poll(() => page.getByText("Working").count()).toBe(0);
  });

  test("stays at the end of a growing answer when its pane gets narrower, but not against a reader, who may write", async () => {
    runs.unshift(run("streaming"));
    await open();
    await play(streamedText("a", "A word. ".repeat(900)));
    await turn().getByText("A word.").first().waitFor();
    const scroller = page.locator(`[data-thread-pane="${THREAD}"] > div`);
    // How many pixels are left below the view; 0 means that it stands at the very end. With 5,000
    // pixels of content, a box of 700 and a scroll position of 4,300, nothing is left.
    const toEnd = () => scroller.evaluate((box) => Math.round(box.scrollHeight - box.clientHeight - box.scrollTop));
    await expect.poll(toEnd).toBe(0);
    // A narrower pane wraps the lines anew and makes the answer taller, so a view that merely kept
    // its scroll position would no longer be at the end.
    await page.setViewportSize({ width: 800, height: 700 });
    await expect.poll(toEnd).toBe(0);

    // The wheel acts on what lies under the pointer, so the pointer has to be over the pane first.
    await scroller.hover();
    await page.mouse.wheel(0, -300);
    await expect.poll(toEnd).toBe(300);
    // The high number leaves the first text far behind and avoids a second open item. The new
    // words add height below the reader, so the distance must grow beyond 300; a view that still
    // followed the answer would be back at 0.
    await play(streamedText("b", "More. ".repeat(300)), 1_000);
    await turn().getByText("More.").first().waitFor();
    await expect.poll(toEnd).toBeGreaterThan(400);

    await turn().getByText("A word.").first().click();
    const top = () => scroller.evaluate((box) => box.scrollTop);
    const before = await top();
    // A click through a locator may scroll the page itself. A bare click at coordinates doesn't,
    // so any movement found afterwards is the page's own doing.
    const { x, y } = (await composer().boundingBox())!;
    await page.mouse.click(x + 20, y + 20);
    await page.keyboard.type("Go on");
    await expect.poll(() => composer().textContent()).toBe("Go on");
    expect(await top()).toBe(before);
  });

  test("a reader keeps their place when the thread is opened again and again, and in a narrower window", async () => {
    const answer = Array.from({ length: 40 }, (_, n) => `Line ${n}. ${"It is long. ".repeat(30)}`).join("\n\n");
    const replayBoth = async () => {
      // A loaded page reads its runs afresh, so both answers have to be given again after each
      // reload.
      for (const n of [2, 1]) await replay(runId(n), answeredRun(answer, 6_000));
    };
    await open();
    await replayBoth();
    const text = turn(runId(1)).getByText("Line 20.");
    const top = () => text.evaluate((element) => Math.round(element.getBoundingClientRect().top));
    await text.hover();
    // Scrolls by just the distance that leaves 90 pixels above the line: from 590 it would scroll
    // 500. The hover before it has put the pointer over the pane and may have moved the text,
    // which is why the distance is measured only now.
    await page.mouse.wheel(0, (await top()) - 90);
    await expect.poll(top).toBe(90);
    // The second round reloads without the reader having scrolled since the first. The place must
    // then come from what the restored page kept, so a small drift at each restoring would show
    // here.
    for (const _ of ["at once", "untouched"]) {
      await page.reload();
      await replayBoth();
      await expect.poll(top).toBe(90);
    }
    await page.setViewportSize({ width: 800, height: 700 });
    await page.getByRole("button", { name: "Conversation" }).waitFor();
    // In the narrower window the text above wraps differently, so the exact 90 pixels can't be
    // asked for, only that the line is still in view.
    await expect.poll(() => isSeen(text)).toBe(true);
  });

  test("sends a prompt, and keeps one that did not arrive", async () => {
    await open();
    await replayAll();
    // The refused prompt must stay in the composer, with an alert that gives the reason.
    bridge.answers["runs.submit"] = () => fail("rejected", "This thread is archived.", "rejected");
    await composer().fill("Were real orders affected?");
    await composer().press("Enter");
    await page.getByRole("alert").getByText("This thread is archived.").first().waitFor();
    expect(await composer().textContent()).toBe("Were real orders affected?");

    // The page chooses the id of the run and sends it along; here that id hides the helper of the
    // same name. The answer puts a run with this id first in runs, so that the next load finds
    // what was sent.
    bridge.answers["runs.submit"] = ({ runId }) => {
      runs.unshift({ ...run("preparing"), id: runId });
      return { runId, status: "preparing" };
    };
    await page.getByTestId("pending-followup").getByRole("button", { name: "Try again" }).click();
    await page.getByText("Preparing", { exact: true }).waitFor();
    await expect.poll(() => composer().textContent()).toBe("");
    await expect.poll(() => page.getByRole("alert").count()).toBe(0);
    // The second attempt must repeat the first in full, its run id included, so that both stand
    // for one prompt. The text is then expected once: the waiting copy has to give way to the run.
    expect(requests()[1]).toEqual(requests()[0]);
    expect(await page.getByText("Were real orders affected?").count()).toBe(1);
  });

  test("a message that did not reach a run stays when that ends, and a cancelled one does not stand for its answer", async () => {
    // Sent thirty seconds ago and thus newer than the working run, so it stands first: runs[0] is
    // the waiting prompt and runs[1] the working run.
    const waiting = conversationRun({ id: runId(4), status: "queued", prompt: "Mind the tests", submittedAt: at(0.5) });
    runs.unshift(waiting, run("streaming"));
    await open();
    await play(streamedText("a", "Shall I repair them?"));
    bridge.answers["runs.submit"] = () => fail("rejected", "This message is too long.", "rejected");
    await composer().fill("Look at June first");
    await composer().press("Enter");
    await turn().getByText("Look at June first").waitFor();

    // The newest run ends as cancelled, twelve seconds ago, and the one before it ends now with a
    // question to the person. The thread's status must come from the latter, although the
    // cancelled run stands first.
    runs[0] = { ...waiting, status: "cancelled", endedAt: at(0.2) };
    runs[1] = { ...run("done"), endedAt: at(0), wallDurationMs: 60_000, responseAttentionNeed: "reply" };
    await play(answeredRun("", 60_000).slice(-1), 20);
    (await streamOf("thread")).item({ type: "done", runId: live });
    // The refused message was shown within the working turn. When that ends, it has to move to the
    // pending follow-up and not vanish with the run.
    await page.getByTestId("pending-followup").getByText("Look at June first").waitFor();
    await page.getByRole("button", { name: "Status: Needs answer. Show details" }).waitFor();
  });

  test("a waiting prompt that is cancelled leaves the working answer in view", async () => {
    runs.unshift(run("streaming"));
    await open();
    await replayAll();
    // Holding back the last event leaves the text unfinished while the run is still at work.
    await play(streamedText("a", "I count them.").slice(0, -1));
    await turn().getByText("I count them.").waitFor();
    // The queued run goes to the front of runs, and the answer to runs.cancel below relies on
    // finding it there as runs[0].
    bridge.answers["runs.submit"] = ({ runId: id, intent: { prompt } }) => {
      runs.unshift(conversationRun({ id, prompt, status: "queued" }));
      return { runId: id, status: "queued" };
    };
    bridge.answers["runs.cancel"] = () => {
      runs[0] = { ...runs[0]!, status: "cancelled", endedAt: new Date() };
      return { ok: true };
    };
    await composer().fill("Not needed");
    await page.getByRole("combobox", { name: "When to start" }).click();
    await page.getByRole("option", { name: "Next task" }).click();
    await composer().press("Enter");
    await page.getByRole("button", { name: "Cancel queued run" }).click();
    const cancelled = page.getByTestId("thread-content").getByText("Cancelled", { exact: true });
    await cancelled.waitFor();
    const asked = turn().getByText("Were real orders affected?");
    // Both are asked for in one poll, so they have to be in view at the same time: the cancelled
    // prompt must not push the working turn away.
    await expect.poll(async () => [await isSeen(asked), await isSeen(cancelled)]).toEqual([true, true]);
  });

  test("says why a run stands still for want of room, and offers no prompt to it that it can't take", async () => {
    runs.unshift(run("streaming"));
    await open();
    await play(streamedText("a", "I count them.").slice(0, -1));
    const activity = { at: 1, kind: "activity", threadId: THREAD, runId: live } as const;
    // While the activity says that it holds the run, its label takes the place of the progress
    // display. The same activity with a null label ends the hold, and the progress has to return.
    (await streamOf("threadActivity")).item({ ...activity, label: DISK_FULL_HOLDS_RUN, holds: true });
    await turn().getByText(DISK_FULL_HOLDS_RUN).waitFor();
    expect(await turn().getByTestId("run-progress").count()).toBe(0);
    (await streamOf("threadActivity")).item({ ...activity, label: null });
    await turn().getByTestId("run-progress").waitFor();

    const start = page.getByRole("combobox", { name: "When to start" });
    await composer().fill("Count June too");
    await start.waitFor();
    // The same composer offers a choice of when to start for a plain prompt, but for a goal just
    // the button for the next task. The button is awaited first, so that the count of 0 is taken
    // after the change.
    await composer().fill("/goal Every order is counted");
    await page.getByRole("button", { name: "Next task" }).waitFor();
    expect(await start.count()).toBe(0);
  });

  test("asks for approval, again when the decision did not arrive, and takes the composer's text as an answer", async () => {
    runs.unshift(run("streaming"));
    await open();
    const ask: TarnEvent = {
      kind: "permission.ask",
      data: { token: "p", toolName: "Bash", reason: "It writes to the database.", args: { command: "psql" } },
    };
    await play([ask]);
    // The first decision fails on its way. The question goes away and the error is shown, and the
    // page is expected to follow the run on one open stream, on which it can be asked again.
    bridge.answers["runs.answer"] = () => fail("failed", "The local controller stopped.");
    const approve = page.getByRole("button", { name: "Approve" });
    await approve.click();
    await approve.waitFor({ state: "detached" });
    await page.getByText("The local controller stopped.").waitFor();
    await expect.poll(() => streams("thread").length).toBe(1);
    // Numbered from 1 and with a new open item, so the run is told again from its start and the
    // same request for approval comes back.
    await play([ask]);
    bridge.answers["runs.answer"] = () => null;
    await approve.click();
    // Event 2 reports that the run goes on, and with it the answered request has to disappear.
    await play([{ kind: "status", data: { label: "running" } }], 2);
    await approve.waitFor({ state: "detached" });

    await play([{ kind: "question.ask", data: { token: "q", prompt: "Which orders?", options: ["All", "None"] } }], 3);
    await page.getByRole("region", { name: "Which orders?" }).waitFor();
    await composer().fill("Those of June");
    await composer().press("Enter");
    await turn().getByText("Those of June").waitFor();
    // The approval appears twice, once for the lost attempt and once for the repeated one. The
    // third entry is what was typed into the composer: with a question standing it goes out as an
    // answer, and the check below shows that no prompt was submitted.
    expect(bridge.requests("runs.answer").map(({ answer }) => answer)).toEqual([
      { token: "p", decision: "approve" },
      { token: "p", decision: "approve" },
      { token: "q", decision: "answer", text: "Those of June" },
    ]);
    expect(requests()).toEqual([]);

    // There is no goal to which these could be given.
    const goalCriteria = ["No order is charged twice"];
    // The run is told from its start once more, so the numbers begin again: the request is 1, the
    // status 2 and the new question 3.
    await play([ask, { kind: "status", data: { label: "running" } }]);
    await play([{ kind: "question.ask", data: { token: "g", prompt: "Is that all?", goalCriteria } }], 3);
    await page.getByRole("region", { name: "Is that all?" }).getByText(goalCriteria[0]!).waitFor();
    // This question brings a field and a button of its own, and the answer goes through these and
    // not through the composer.
    await page.getByRole("textbox", { name: "Your answer" }).fill("Yes");
    await page.getByRole("button", { name: "Send answer" }).click();
    await turn().getByText("Yes", { exact: true }).waitFor();
  });

  test("what was begun before the agent asks is no answer, and an answer takes along what belongs to it", async () => {
    runs.unshift(run("streaming"));
    // The answer to runs.submit doesn't touch runs, so the conversation stays as it was loaded
    // while prompts are sent.
    await open({ "runs.answer": () => null, "runs.submit": ({ runId }) => ({ runId, status: "queued" }) });
    await play(streamedText("a", "I count them.").slice(0, -1));
    const start = page.getByRole("combobox", { name: "When to start" });
    // Begun before there is a question, so this text is meant to steer the run. Its meaning must
    // not change when the question arrives, which is why the label is awaited before the event is
    // sent.
    await composer().fill("Also write the changelog");
    await start.getByText("Steer current run").waitFor();
    await play([{ kind: "question.ask", data: { token: "q", prompt: "Which orders?", options: ["All", "None"] } }], 5);
    const question = page.getByRole("region", { name: "Which orders?" });
    // Picking an option doesn't send it. The Enter that follows sends the older text as a prompt,
    // and the picked option waits for the answer that is written next.
    await question.getByText("All", { exact: true }).click();
    await composer().press("Enter");
    await expect.poll(requests).toMatchObject([{ intent: { prompt: "Also write the changelog" } }]);
    expect(bridge.requests("runs.answer")).toEqual([]);

    await expect.poll(() => composer().textContent()).toBe("");
    // The composer has to be empty first. Text that is begun now, with the question standing,
    // counts as its answer, as the label says.
    await composer().fill("Those of ");
    await start.getByText("Answer the question").waitFor();
    const picture = { name: "shot.png", mimeType: "image/png", buffer: Buffer.from("a") };
    const text = { name: "months.txt", mimeType: "text/plain", buffer: Buffer.from("June and July") };
    await page.getByTestId("prompt-composer").locator("input[type=file]").setInputFiles([text, picture]);
    // Attachments show as groups inside the composer. Sending before the last one is there could
    // leave a file behind.
    await composer().getByRole("group").last().waitFor();
    await composer().press("Enter");
    // Put together from the picked option, an empty line, the typed words and the files. The text
    // file is written out where it was attached, so "Those of " is followed by "June and July".
    // The picture can only be named here and travels separately.
    const answer = { token: "q", decision: "answer", text: "All\n\nThose of June and July [Image 1: shot.png]" };
    await expect.poll(() => bridge.requests("runs.answer")).toMatchObject([{ answer }]);
    // Leaves out the changelog prompt, which was sent before. What remains is a prompt for the
    // current work that carries the one picture named in the answer.
    await expect
      .poll(() => requests().slice(1))
      .toMatchObject([{ intent: { prompt: "[Image 1: shot.png]", queueIntent: "current_work" }, attachments: [{}] }]);
  });

  test("a goal that stands still is resumed, and one that is paused edited and its criteria accepted", async () => {
    const criterion = {
      ordinal: 1,
      text: "It reads well",
      checkKind: "human" as const,
      agentDone: true,
      evidence: null,
    };
    const goal = {
      id: runId(60),
      objective: "Write the help",
      stopReason: null,
      budgetUsd: null,
      maxTurns: 20,
      turnsUsed: 4,
    };
    // What the scripted controller knows of the goal. The answer to goals.command changes both
    // values, and goals.get reads them at each request, so the page sees a change only when it
    // asks again.
    let state: "pursuing" | "paused" = "pursuing";
    let standstill: "failed" | null = "failed";
    await open();
    bridge.answers["goals.get"] = () => ({
      goal: { ...goal, state, standstill, criteria: [{ ...criterion, id: runId(61), status: "not_checkable" }] },
    });
    // A resume clears the standstill and leaves the state at pursuing; the other command of this
    // test, the pause, also changes the state.
    bridge.answers["goals.command"] = ({ args }) => {
      standstill = null;
      if (args === "resume") return { kind: "resume", message: "Goal resumed.", goal: null };
      state = "paused";
      return { kind: "pause", message: "Goal paused.", goal: null };
    };
    // The goal was put in place after the page had loaded. A focus event on the window is what
    // makes the page ask for it now.
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    const strip = page.getByRole("region", { name: "Goal" });
    await strip.getByRole("button", { name: "Resume" }).click();
    await strip.getByText("Pursuing").waitFor();
    await strip.getByRole("button", { name: "Write the help" }).click();
    const edit = strip.getByRole("button", { name: "Edit" });
    const accept = strip.getByRole("button", { name: "Accept: It reads well" });
    // While the goal is pursued it can't be edited and no criterion can be accepted. Both have to
    // change with the pause below.
    expect([await edit.isEnabled(), await accept.count()]).toEqual([false, 0]);
    await strip.getByRole("button", { name: "Pause" }).press("Enter");
    await accept.waitFor();
    // The button that was pressed disappears with the pause. Someone at the keyboard must not lose
    // their place, so the focus has to pass to the button that takes over.
    await expect.poll(() => page.locator(":focus").innerText()).toBe("Resume");
    await edit.click();
    await page.getByRole("dialog", { name: "Goal" }).waitFor();
  });

  test("two presses of Escape cancel the run; one in a menu or a field of its own does not", async () => {
    runs.unshift(run("streaming"));
    // Added after the working run and therefore in front of it: the queued prompt is runs[0] and
    // the working run runs[1], which is the item that is replaced later.
    runs.unshift(conversationRun({ id: runId(4), status: "queued", prompt: "Mind the tests", submittedAt: at(0.5) }));
    await open();
    await play([{ kind: "status", data: { label: "thinking" } }]);
    await turn().getByText("Thinking").waitFor();
    const question = page.getByRole("alertdialog", { name: "Cancel this run?" });
    await page.getByRole("button", { name: "Rename thread" }).click();
    // The rename field takes this Escape for itself. Its button coming back shows that the field
    // has closed, and the count of 0 that the key went no further.
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Rename thread" }).waitFor();
    expect(await question.count()).toBe(0);

    // Keeps the cancellation unanswered until the test resolves it, so that the page can be
    // watched while its request is under way.
    const cancelled = Promise.withResolvers<{ ok: boolean }>();
    bridge.answers["runs.cancel"] = () => cancelled.promise;
    await selectText(page, "Were real orders");
    const card = page.getByRole("dialog", { name: "Selected text" });
    await card.waitFor();
    await page.keyboard.press("Escape");
    await card.waitFor({ state: "detached" });
    expect(await question.count()).toBe(0);

    await composer().press("Escape");
    await question.waitFor();
    // The first Escape, in the composer, has opened the question, and this one confirms it.
    // Another follows while the request is still unanswered, and it must not send a second one.
    await page.keyboard.press("Escape");
    await page.keyboard.press("Escape");
    await expect.poll(() => bridge.requests("runs.cancel")).toEqual([{ runId: live }]);
    // The record is changed before the request is answered, so that whatever the page loads after
    // that already finds the run cancelled.
    runs[1] = run("cancelled");
    cancelled.resolve({ ok: true });
    await play([{ kind: "error", data: { code: "CANCELLED", message: "Stopped." } }], 2);
    await question.waitFor({ state: "detached" });
    await turn().getByText("Cancelled").waitFor();
    // What waited for the run starts by itself.
    await page.getByRole("button", { name: "Status: Queued. Show details" }).waitFor();
  });

  test("starts the thread whose first prompt an earlier page kept, once nothing hinders it", async () => {
    // Turns true when the thread has been started. Until then conversation.load says that the
    // thread isn't there, as for a thread whose start has yet to succeed.
    let exists = false;
    await open();
    bridge.answers["app.bootstrap"] = () => ({ installationId: "me", viewerName: "Ada", platform: "", appVersion: "" });
    // Holds back the refusal, which gives the test time to see the page while it is starting and
    // to type in the meantime.
    const refused = Promise.withResolvers<void>();
    bridge.answers["threads.start"] = async () => {
      await refused.promise;
      return fail("rejected", "The folder is gone.", "rejected");
    };
    bridge.answers["conversation.load"] = ({ threadId }) =>
      exists
        ? { ok: true, snapshot: conversationOf({ id: threadId }, [run("preparing", "Find the price at last")]) }
        : { ok: false, error: { kind: "not-found", message: "This thread does not exist on this device." } };
    const threadId = runId(9);
    const saved = {
      threadId,
      projectId: runId(8),
      prompt: { text: "Find the price. It is wrong", attachments: [] },
      modelSelection: { kind: "auto" },
      modeSetting: "auto",
      runSettings: null,
    };
    // Runs in the page and leaves the submission there, as if an earlier visit had kept it. The
    // reload then has to find it without any help from this visit.
    await page.evaluate(keepSubmission, saved);
    await page.reload();
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), threadId);
    const pane = page.locator(`[data-thread-pane="${threadId}"]`);
    await pane.getByText("Starting", { exact: true }).waitFor();
    await pane.getByRole("heading", { name: "Find the price. It is wrong", level: 1 }).waitFor();
    const box = pane.getByRole("textbox", { name: "Message" });
    // The words are cut in the middle on purpose. The refusal puts the kept prompt back in front
    // of them, and the remaining letters are typed without a new click. The expected text comes
    // out only if the caret stays behind "chan" and the focus stays in the field.
    await box.fill("Then chan");
    refused.resolve();
    await pane.getByText("The folder is gone.").waitFor();
    await page.keyboard.type("ge it");
    expect(await box.innerText()).toBe("Find the price. It is wrong\n\nThen change it");

    // From here on the start succeeds, and the switch makes the next load find the thread.
    bridge.answers["threads.start"] = ({ threadId }) => {
      exists = true;
      return { threadId, runId: live, replay: false };
    };
    await box.fill("Find the price at last");
    await pane.getByRole("button", { name: "Try again" }).click();
    await pane.getByText("Preparing", { exact: true }).waitFor();
    // The second attempt must carry the prompt as it was edited after the refusal, not the one
    // that was kept. Neither attempt may go through runs.submit, as the check below shows.
    expect(bridge.requests("threads.start").map(({ intent }) => intent.prompt)).toEqual([
      "Find the price. It is wrong",
      "Find the price at last",
    ]);
    await expect.poll(() => box.textContent()).toBe("");
    expect(requests()).toEqual([]);
  });

  test("goes on with a thread that began although the answer was lost, and keeps the prompt changed since", async () => {
    await open();
    await replayAll();
    // The thread began with a shorter prompt than the one kept below. This difference is what the
    // page has to notice and to tell.
    runs = [run("done", "Find the price")];
    await page.evaluate(keepSubmission, {
      threadId: runId(9),
      projectId: runId(8),
      prompt: { text: "Find the price at last", attachments: [] },
      modelSelection: { kind: "auto" },
      modeSetting: "auto",
      runSettings: null,
      creationAttempted: true,
    });
    bridge.answers["app.bootstrap"] = () => ({ installationId: "me", viewerName: "Ada", platform: "", appVersion: "" });
    // The kept submission says that a start was attempted. This answer tells the page that the
    // thread exists, so the page shows its run and leaves the changed prompt in the composer,
    // unsent.
    bridge.answers["threads.findStart"] = ({ threadId }) => ({ threadId, runId: live });
    await page.reload();
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), runId(9));
    const pane = page.locator(`[data-thread-pane="${runId(9)}"]`);
    await pane.getByText("This thread began with an earlier version of your prompt.").waitFor();
    await pane.getByTestId(`run-${live}`).getByText("Find the price", { exact: true }).waitFor();
    expect(await pane.getByRole("textbox", { name: "Message" }).textContent()).toBe("Find the price at last");
  });

  test("what is pasted or dropped is not for a thread behind a dialog", async () => {
    await open();
    await replayAll();
    bridge.answers["projects.list"] = () => [project];
    await page.keyboard.press("Control+n");
    const form = page.getByRole("dialog", { name: "New thread" });
    // The events are made inside the browser because they need real DataTransfer objects. The
    // paste is sent to a button and the drop to the body, neither of them a text field, so the
    // page itself has to decide where they belong. They bubble so that listeners further up
    // receive them.
    await form.getByRole("button", { name: "Attach files" }).evaluate((button) => {
      const text = new DataTransfer();
      text.setData("text/plain", "For the new thread");
      button.dispatchEvent(new ClipboardEvent("paste", { clipboardData: text, bubbles: true, cancelable: true }));
      const files = new DataTransfer();
      files.items.add(new File(["a"], "a.txt"));
      document.body.dispatchEvent(new DragEvent("drop", { dataTransfer: files, bubbles: true, cancelable: true }));
    });
    await form.getByText("a.txt").waitFor();
    // Only the beginning is compared, because the attached file has its place in the same field.
    expect(await form.getByRole("textbox").textContent()).toMatch(/^For the new thread/);
    await page.keyboard.press("Escape");
    await form.waitFor({ state: "detached" });
    // Read after the dialog has closed, to show that neither the text nor the file reached the
    // thread behind it.
    expect([await composer().textContent(), await page.getByText("a.txt").count()]).toEqual(["", 0]);
  });

  test("a file dropped on a thread goes to that thread, also when the one beside it has the focus", async () => {
    await open();
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), runId(9));
    const pane = (thread: string) => page.locator(`[data-thread-pane="${thread}"]`);
    await pane(runId(9)).getByRole("textbox", { name: "Message" }).waitFor();
    await page.locator(`#thread-tab-${THREAD}`).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Split left" }).click();
    // Puts the focus on the right pane, so the file dropped on the left one must follow the place
    // of the drop and not the focus.
    await pane(runId(9)).getByRole("textbox", { name: "Message" }).focus();
    // Sends the drop to the content of one pane. The name is handed over as an argument because
    // the inner function runs in the browser and can't read the test's variables.
    const drop = (thread: string, name: string) =>
      pane(thread)
        .getByTestId("thread-content")
        .evaluate((content, name) => {
          const files = new DataTransfer();
          files.items.add(new File(["a"], name));
          content.dispatchEvent(new DragEvent("drop", { dataTransfer: files, bubbles: true, cancelable: true }));
        }, name);
    await drop(THREAD, "left.txt");
    await drop(runId(9), "right.txt");
    const attached = (thread: string) =>
      pane(thread).getByRole("textbox", { name: "Message" }).getByRole("group").allTextContents();
    // Both files are number 1, as each composer counts its own attachments.
    await expect.poll(() => attached(THREAD)).toEqual(["Text 1: left.txt"]);
    await expect.poll(() => attached(runId(9))).toEqual(["Text 1: right.txt"]);
  });

  test("finds a text in the whole thread, also where it is folded away or not drawn", async () => {
    // Runs 16 down to 3, which with the two from beforeEach makes 16. Twelve of them are replayed
    // at first, so runs 4 to 1 are still unread when the search begins.
    const later = Array.from({ length: 14 }, (_, index) => index + 3).reverse();
    runs.unshift(
      ...later.map((n) => conversationRun({ id: runId(n), prompt: `Prompt ${n}`, submittedAt: at(19 - n) })),
    );
    await open();
    // A step without a parent becomes a Task, one with a parent a Bash call beneath it. The one
    // called lead is the Task that holds the six others.
    const step = (id: string, command: string, parentCallId?: string): TarnEvent => ({
      kind: "tool.call",
      data: {
        id,
        name: parentCallId ? "Bash" : "Task",
        args: { command },
        startedAt: 0,
        ...(parentCallId && { parentCallId }),
      },
    });
    // Of so many steps the first ones are folded away.
    const steps = ["lighthouse", "a", "b", "c", "d", "e"].map((name) => step(name, `ls ${name}`, "lead"));
    const ended: TarnEvent = { kind: "tool.result", data: { id: "lead", ok: true, result: "", elapsedMs: 9 } };
    const asked: TarnEvent[] = [
      {
        kind: "tool.call",
        data: { id: "ask", name: "Fallback", originalName: "AskUser", args: { prompt: "Where?" }, startedAt: 0 },
      },
      { kind: "tool.result", data: { id: "ask", ok: true, result: "At the northern pier", elapsedMs: 9 } },
      { kind: "advisor.note", data: { severity: "nit", text: "Mind the **gangway**.", ts: 0 } },
    ];
    const diagrams = ["bow", "stern"].map((word) => `\`\`\`mermaid\ngraph TD\n  A --> ${word}\n\`\`\``).join("\n\n");
    for (const n of later.slice(0, 12)) {
      // Run 16 gets the steps and the question to the person, run 15 the wide code and the
      // diagrams. Each searched word is placed so that it stands in one spot: folded away, in a
      // note, in a drawing or far to the right of a line.
      const work = n === 16 ? [step("lead", "harbour"), ...steps, ended, ...asked] : [];
      const drawn = n === 15 ? `\n\n\`\`\`ts\n${"wide ".repeat(200)}keelson\n\`\`\`\n\n${diagrams}` : "";
      await replay(runId(n), [...work, ...answeredRun(`Answer ${n}${drawn}`, 6_000)]);
    }
    await page.getByText("Answer 16").waitFor();

    await page.keyboard.press("Control+f");
    const bar = page.getByRole("search", { name: "Find in thread" });
    await page.keyboard.type("country");
    // The word is in the prompt of run 2, which is known although its answer hasn't been read. The
    // four turns still to go are the answers of runs 4 to 1.
    await bar.getByText("1 of 1", { exact: true }).waitFor();
    await turn(runId(2)).getByText("when they change the country").waitFor();
    await bar.getByText("4 turns to go").waitFor();
    // Selecting the whole query first makes the next typing replace it.
    await page.keyboard.press("Control+a");
    // Nothing that has been read holds this word, so the search has to ask for the rest by itself.
    // The four replays below can only be served because it does.
    await page.keyboard.type("albatross");
    await bar.getByText("Searching…").first().waitFor();
    await replay(runId(4), answeredRun("Answer 4", 6_000));
    await replay(runId(3), answeredRun("An albatross", 6_000));
    await replayAll();
    await bar.getByText("1 of 1", { exact: true }).waitFor();
    await turn(runId(3)).getByText("An albatross").waitFor();
    expect(await bar.getByText("to go").count()).toBe(0);
    await page.keyboard.press("Control+a");
    await page.keyboard.type("northern");
    await bar.getByText("1 of 1", { exact: true }).waitFor();
    await page.keyboard.press("Control+a");
    await page.keyboard.type("lighthouse");
    // Tool output is left out until the button adds it. The steps must stay folded until then,
    // which the count of 0 confirms.
    await bar.getByText("No matches", { exact: true }).waitFor();
    expect(await page.getByText("ls lighthouse").count()).toBe(0);
    await bar.getByRole("button", { name: "in tool output" }).click();
    await page.getByText("ls lighthouse").waitFor();
    // Folds the steps again by hand. The later search for the same word has to unfold them once
    // more, so another word is searched in between to make it a new query.
    await turn(runId(16)).getByRole("button", { name: "Dispatched 1 sub-agent" }).click();
    await page.getByText("ls lighthouse").waitFor({ state: "detached" });
    await page.keyboard.press("Control+f");
    await page.keyboard.press("Control+a");
    await page.keyboard.type("gangway");
    await page.getByText("Mind the gangway.").waitFor();
    await page.keyboard.press("Control+a");
    await page.keyboard.type("lighthouse");
    // Matches are painted as CSS highlights, which leave no trace in the elements. The ranges turn
    // into the text that they cover, so the result is the word that is marked now, or an empty
    // list.
    const painted = () => page.evaluate(() => [...(CSS.highlights.get("find-active") ?? [])].map(String));
    await expect.poll(painted).toEqual(["lighthouse"]);

    await page.keyboard.press("Control+a");
    await page.keyboard.type("stern");
    // The word is in the second of the two diagrams. A match in a drawing is marked on the
    // diagram's element and read from there, not from the highlights.
    const diagram = turn(runId(15)).getByTestId("mermaid").last();
    await expect.poll(() => diagram.getAttribute("data-thread-find-current")).toBe("");
    await page.keyboard.press("Control+a");
    await page.keyboard.type("keelson");
    // The code line has a thousand characters before the word, so scrolling down to it isn't
    // enough. Looking up what lies just inside the range shows whether the line was also scrolled
    // sideways until the word can be seen.
    const place = () =>
      page.evaluate(() => {
        const [range] = [...(CSS.highlights.get("find-active") ?? [])] as Range[];
        const { left = 0, top = 0 } = range?.getBoundingClientRect() ?? {};
        return range && document.elementFromPoint(left + 2, top + 2)?.textContent?.includes("keelson");
      });
    await expect.poll(place).toBe(true);
    const top = () => diagram.evaluate((element) => Math.round(element.getBoundingClientRect().top));
    // Measured with the last match in view. Closing the search has to clear the marks and return
    // the focus to the composer without moving the thread.
    const before = await top();
    await page.keyboard.press("Escape");
    await bar.waitFor({ state: "detached" });
    expect(await painted()).toEqual([]);
    await expect.poll(() => composer().evaluate((box) => box.contains(document.activeElement))).toBe(true);
    expect(await top()).toBe(before);
  });

  test("a link leads to its prompt, and the search and the map to prompts that wait", async () => {
    // Runs 23 down to 10. Their times lie between run 2 and the working run: run 10 was sent 19
    // minutes ago, run 23 twelve and a half.
    const later = Array.from({ length: 14 }, (_, index) => index + 10).reverse();
    const waiting = (n: number, prompt: string, queueIntent: "current_work" | "next_task") =>
      conversationRun({ id: runId(n), status: "queued", queueIntent, prompt, submittedAt: at(0) });
    runs.unshift(
      waiting(41, "Then the lighthouse", "next_task"),
      waiting(40, "Mind the lighthouse", "current_work"),
      run("streaming"),
      ...later.map((n) => conversationRun({ id: runId(n), prompt: `Prompt ${n}`, submittedAt: at(24 - n / 2) })),
    );
    await open();
    await play(streamedText("a", `I look at the [first prompt](/app/thread/${THREAD}#prompt-${runId(1)}).`));
    // Adds the anchor behind the thread that the hash already names, so the thread stays open and
    // only the place changes.
    await page.evaluate((anchor) => (location.hash += `#prompt-${anchor}`), runId(1));
    const top = () => turn(runId(1)).evaluate((element) => Math.round(element.getBoundingClientRect().top));
    await expect.poll(top).toBeCloseTo(80, -2);
    // The link leads there again when the reader has gone on.
    await turn().scrollIntoViewIfNeeded();
    await expect.poll(top).toBeLessThan(-100);
    await turn().getByRole("link", { name: "first prompt" }).click();
    await expect.poll(top).toBeCloseTo(80, -2);

    // Names the turn that holds the current match. The range starts in a text node, which has no
    // closest of its own, so the search upwards begins at its parent element.
    const holder = () =>
      page.evaluate(() => {
        const [range] = [...(CSS.highlights.get("find-active") ?? [])] as Range[];
        return range?.startContainer.parentElement?.closest("[data-testid^=run-]")?.getAttribute("data-testid");
      });
    // Every prompt holds the word; the link names the turn in which it was found.
    await page.evaluate((place) => (location.hash = place), `/thread/${THREAD}?find=prompt#prompt-${runId(12)}`);
    await expect.poll(holder).toBe(`run-${runId(12)}`);
    await page.keyboard.press("Escape");

    await page.keyboard.press("Control+f");
    const bar = page.getByRole("search", { name: "Find in thread" });
    await page.keyboard.press("Control+a");
    await page.keyboard.type("lighthouse");
    await bar.getByText("1 of 2", { exact: true }).waitFor();
    // Waits until there is a match and then reads its turn; the poll itself gives back no value.
    const found = [await expect.poll(holder).toBeTruthy().then(holder)];
    await page.keyboard.press("Enter");
    await expect.poll(holder).not.toBe(found[0]);
    // Sorted on both sides, because it doesn't matter which match comes first. The prompt for the
    // current work is found in the working turn and not in one of its own, while the one for the
    // next task has its own turn.
    expect([...found, await holder()].sort()).toEqual([`run-${live}`, `run-${runId(41)}`].sort());
    await page.keyboard.press("Escape");

    // Looks the prompt up in runs by the requested id, so that the same answer serves both queued
    // prompts.
    bridge.answers["runs.holdQueuedPrompt"] = ({ queryId }) => {
      const { prompt, queueIntent } = runs.find(({ id }) => id === queryId)!;
      return { holdToken: runId(50), prompt, queueIntent };
    };
    const opened = page.getByRole("dialog", { name: "Queued prompt" });
    await turn().getByRole("button", { name: "Edit", exact: true }).click();
    await expect.poll(() => opened.getByRole("textbox").inputValue()).toBe("Mind the lighthouse");
    await opened.getByRole("button", { name: "Cancel" }).click();
    await opened.waitFor({ state: "detached" });
    // The map may still move under the pointer, which closes its words again.
    const inWords = page.getByRole("button", { name: "Queued: Then the lighthouse" });
    const map = page.getByRole("button", { name: /^Jump to/ }).first();
    // Hovers again at each try, since a single hover may be undone before the words can be
    // pressed.
    await expect.poll(() => map.hover().then(() => inWords.isVisible())).toBe(true);
    await inWords.click();
    await expect.poll(() => opened.getByRole("textbox").inputValue()).toBe("Then the lighthouse");

    // Changed but not saved. After the reload the strip still shows the stored prompt, while the
    // dialog has to bring back the edited text.
    await opened.getByRole("textbox").fill("Then the cliffs");
    bridge.answers["projects.list"] = () => [project];
    await page.reload();
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await page.getByRole("button", { name: "View or edit queued prompt: Then the lighthouse" }).click();
    await expect.poll(() => opened.getByRole("textbox").inputValue()).toBe("Then the cliffs");
    await page.keyboard.press("Escape");
    await opened.waitFor({ state: "detached" });

    bridge.answers["runs.cancel"] = ({ runId }) => {
      runs = runs.map((run) => (run.id === runId ? { ...run, status: "cancelled" } : run));
      return { ok: true };
    };
    const strip = page.getByRole("list", { name: "Queued prompts" });
    // The last entry of the strip is the prompt for the next task, the one that must be gone
    // afterwards.
    await strip.getByRole("button", { name: "Cancel queued run" }).last().focus();
    await page.keyboard.press("Enter");
    await strip.getByText("Then the lighthouse").waitFor({ state: "detached" });
    // Who cancelled it with the keyboard goes on by writing.
    await expect.poll(() => composer().evaluate((box) => box.contains(document.activeElement))).toBe(true);
    await page.keyboard.type("Go on");
    await expect.poll(() => composer().innerText()).toBe("Go on");
  });

  test("a link leads to a comment on an old turn, and the comment to the words that it is about", async () => {
    const later = Array.from({ length: 14 }, (_, index) => index + 10).reverse();
    runs.unshift(
      ...later.map((n) => conversationRun({ id: runId(n), prompt: `Prompt ${n}`, submittedAt: at(24 - n / 2) })),
    );
    // The agent was told this on the way.
    const told = conversationRun({ id: runId(40), parentRunId: runId(1), prompt: "Mind the cart" });
    // Put last, although it hangs on run 1 by its parentRunId. The page has to find it through its
    // parent and show its comment there.
    runs.push(told);
    // A comment from a person on a passage of a prompt. Its location names the run that holds the
    // passage, which is what the link back goes by.
    const commentOn = (about: string, id: string, selectedText: string): LocalThreadComment => ({
      id,
      threadId: THREAD,
      source: "comment",
      authorExternalId: null,
      authorName: "Ada",
      authorAvatarUrl: null,
      body: "Why?",
      occurredAt: at(0).toISOString(),
      attachments: [],
      metadata: {
        location: {
          kind: "message",
          capturedAt: at(0).toISOString(),
          runId: about,
          role: "prompt",
          selectedText,
          startOffset: 0,
          endOffset: selectedText.length,
        },
      },
    });
    // One comment is about the message told on the way, the other about the opening prompt of the
    // same turn. The first is reached from the address, the second is used to go back to the
    // words.
    const comments = [commentOn(told.id, runId(50), "the cart"), commentOn(runId(1), runId(51), "the price")];
    await open({ "threads.comments": () => ({ comments }) });

    const top = (place: Locator) => place.evaluate((element) => Math.round(element.getBoundingClientRect().top));
    await page.evaluate((anchor) => (location.hash += `#comment-${anchor}`), runId(50));
    await expect.poll(() => top(page.getByTestId(`thread-message-${runId(50)}`))).toBeCloseTo(80, -2);
    await page
      .getByTestId(`thread-message-${runId(51)}`)
      .getByRole("link", { name: "Go to prompt" })
      .click();
    await expect.poll(() => top(turn(runId(1)).getByText("Where is the price"))).toBeCloseTo(80, -2);
  });

  test("a comment leads to words that are folded away, also when what holds them has yet to be read", async () => {
    // A run of its own beneath run 2. It has its own replay, which the test withholds until a link
    // asks for it.
    const review = conversationRun({ id: runId(30), parentRunId: runId(2), botSlug: "reviewer", submittedAt: at(19) });
    runs.unshift(review);
    // Here the location also names the part of the response. It matches the id given to
    // streamedText below, "before" or "remark", so a passage can be found even if the run has
    // several texts.
    const commentOn = (about: string, id: string, partId: string, selectedText: string): LocalThreadComment => ({
      id,
      threadId: THREAD,
      source: "comment",
      authorExternalId: null,
      authorName: "Ada",
      authorAvatarUrl: null,
      body: "Why?",
      occurredAt: at(0).toISOString(),
      attachments: [],
      metadata: {
        location: {
          kind: "message",
          capturedAt: at(0).toISOString(),
          runId: about,
          role: "response",
          partId,
          selectedText,
          startOffset: 0,
          endOffset: selectedText.length,
        },
      },
    });
    const comments = [
      commentOn(runId(2), runId(50), "before", "The harbour"),
      commentOn(review.id, runId(51), "remark", "The lighthouse"),
    ];
    await open({ "threads.comments": () => ({ comments }) });
    // This text comes before a command and the long answer after it, so it is folded away together
    // with the command once the run has ended.
    const work: TarnEvent[] = [
      ...streamedText("before", "The harbour comes first."),
      { kind: "tool.call", data: { id: "1", name: "Bash", args: { command: "ls" }, startedAt: 0 } },
      { kind: "tool.result", data: { id: "1", ok: true, result: "", elapsedMs: 9 } },
    ];
    await replay(runId(2), [...work, ...answeredRun("It is long.\n\n".repeat(60), 6_000)]);
    await replay(runId(1), answeredRun(answers[0]!, 6_000));

    const top = (place: Locator) => place.evaluate((element) => Math.round(element.getBoundingClientRect().top));
    const follow = (id: string) =>
      page.getByTestId(`thread-message-${id}`).getByRole("link", { name: "Go to response" }).click();
    const harbour = page.getByText("The harbour comes first.");
    // The link unfolds the text, the button folds it again, and the second round shows that the
    // same link works a second time.
    for (const _time of ["first", "folded again"]) {
      await follow(runId(50));
      await expect.poll(() => top(harbour)).toBeCloseTo(80, -2);
      await turn(runId(2)).getByRole("button", { name: "Ran 1 command" }).click();
      await harbour.waitFor({ state: "detached" });
    }

    // The link is followed before the remark has been read. The replay comes only afterwards, so
    // the page has to remember where it was going and to finish the way when the words arrive.
    await follow(runId(51));
    const remark = [...streamedText("remark", "The lighthouse is dark."), ...answeredRun("Fine.", 6_000)];
    await replay(review.id, remark);
    await expect.poll(() => isSeen(page.getByText("The lighthouse is dark."))).toBe(true);
  });

  test("what is asked by the way, or of a model, leaves the thread's own work alone", async () => {
    await open();
    await replayAll();
    // The question becomes a run of the same thread, placed first and marked by its botSlug. This
    // lets the test see that it stays in its dialog and doesn't count as the thread's own work.
    bridge.answers["runs.contextualAsk"] = ({ runId: id, prompt }) => {
      const question = { id, botSlug: "contextual-ask", status: "streaming" as const, prompt };
      runs = [conversationRun({ ...question, submittedAt: at(0) }), ...runs];
      return { runId: id, status: "streaming" };
    };
    const dialog = page.getByRole("dialog", { name: "By the way" });
    await composer().click();
    await page.keyboard.type("/btw");
    await page.getByRole("option", { name: "/btw" }).waitFor();
    // Takes the command from the list. The list has to be gone before the next Enter, which sends
    // the command and opens the dialog; pressed too early, it could still go to the list.
    await page.keyboard.press("Enter");
    await page.getByRole("option").waitFor({ state: "detached" });
    await page.keyboard.press("Enter");
    await dialog.waitFor();
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });
    await expect.poll(() => composer().textContent()).toBe("");

    await composer().fill("/btw Which file was it?");
    await composer().press("Enter");
    await dialog.getByText("Which file was it?").first().waitFor();
    // The question was sent from the composer, yet the focus has to be in the dialog's own field,
    // ready for the next one.
    await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("By the way question");
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });
    await page.getByRole("button", { name: "Thread tools" }).click();
    await page.getByRole("menuitem", { name: "By the way" }).click();
    await page.getByRole("menuitem", { name: "Which file was it?" }).waitFor();
    await page.getByRole("menuitem", { name: "New question…" }).press("Enter");
    await dialog.waitFor();
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });

    await page.getByTestId("model-picker").click();
    await page.getByRole("option", { name: "TWO" }).click();
    await composer().fill("/btw And which line?");
    await composer().press("Enter");
    await dialog.getByText("And which line?").first().waitFor();
    // Takes the last request, as an earlier question has been sent before the model was changed.
    expect(bridge.requests("runs.contextualAsk").at(-1)).toMatchObject({ engineId: "codex:two" });

    const comment = {
      threadId: THREAD,
      source: "comment" as const,
      authorExternalId: null,
      authorName: "Ada",
      authorAvatarUrl: null,
      occurredAt: new Date().toISOString(),
      attachments: [] as [],
      metadata: {},
    };
    // Gives back the id under which the page submitted the comment, so that its own entry and the
    // stored one can be recognised as the same.
    bridge.answers["threads.comment"] = ({ submissionId, body }) => ({
      comment: { ...comment, id: submissionId, body },
      consultation: null,
    });
    bridge.answers["app.bootstrap"] = () => ({ installationId: "me", viewerName: "Ada", platform: "", appVersion: "" });
    bridge.answers["projects.list"] = () => [project];
    await page.reload();
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await composer().click();
    await page.keyboard.type("@one");
    await page.getByRole("option").first().waitFor();
    await page.keyboard.press("Enter");
    await page.keyboard.type("is this right?");
    // Reloads in the middle of the draft. The text has to come back, and with it the chosen model
    // as more than a word: the request below must still carry its engineId.
    await page.reload();
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await expect.poll(() => composer().textContent()).toContain("is this right?");
    await composer().press("Enter");
    await page.getByTestId("thread-content").getByText("is this right?").waitFor();
    await expect.poll(() => composer().textContent()).toBe("");
    expect(bridge.requests("threads.comment")).toMatchObject([{ mentionedModel: { engineId: "codex:one" } }]);
    // The bridge outlives the reloads, so this covers the whole test: neither the questions nor
    // the comment went out as a prompt.
    expect(requests()).toEqual([]);
  });

  test("a thread that works in the person's own folder takes prompts without Docker", async () => {
    await open();
    // Whoever has no project is led to the set-up.
    bridge.answers["projects.list"] = () => [project];
    bridge.answers["runtime.status"] = () => ({ state: "docker-unavailable", message: "Start Docker." });
    bridge.answers["runs.submit"] = ({ runId }) => ({ runId, status: "preparing" });
    // Reloads first, so that the page asks again and meets the answers that were changed since.
    async function send(): Promise<void> {
      await page.reload();
      await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
      await composer().fill("Go on");
      await composer().press("Enter");
    }
    await send();
    await page.getByRole("alert").filter({ hasText: "Prompts can’t run yet." }).waitFor();
    expect(requests()).toEqual([]);

    // The runtime is still unavailable; only the place of the thread differs. The single request
    // expected below also shows that the prompt held back before wasn't sent later on.
    bridge.answers["threads.get"] = () => listedThread(1, { id: THREAD, place: "directory" });
    await send();
    await expect.poll(requests).toHaveLength(1);
  });

  test("the title is changed where it stands", async () => {
    await open();
    // Stores the new title where conversation.load reads it, so that later loads agree with what
    // the page shows.
    bridge.answers["threads.rename"] = (request) => {
      title = request.title;
      return { title };
    };
    const field = page.getByRole("textbox", { name: "Edit thread title" });
    await page.getByRole("button", { name: "Rename thread" }).click();
    // Enter without a change has to close the field and send nothing.
    await field.press("Enter");
    await field.waitFor({ state: "detached" });
    expect(bridge.requests("threads.rename")).toEqual([]);
    // The focus is on the title again.
    await page.keyboard.press("Enter");
    await field.waitFor();
    await page.keyboard.type("Double shipping");
    // Leaving the field is enough to save. The new title was typed without clearing the old one,
    // so the exact page title also shows that typing replaces what stood there.
    await composer().focus();
    await page.getByRole("heading", { name: "Double shipping" }).waitFor();
    await expect.poll(() => page.title()).toBe("Double shipping");

    // Gives the page a listed record of the thread with the title as it is now, before the same
    // change is made through the menu.
    await know({});
    await page.getByRole("button", { name: "Thread tools" }).click();
    await page.getByRole("menuitem", { name: "Rename" }).click();
    await expect.poll(() => field.evaluate((input) => input === document.activeElement)).toBe(true);
    await page.keyboard.type("Shipping");
    await page.keyboard.press("Enter");
    await page.getByRole("heading", { name: "Shipping", exact: true }).waitFor();

    // One character more than the 120 that a title may have.
    await composer().fill(`/rename ${"x".repeat(121)}`);
    await composer().press("Enter");
    await page.getByText("A title has at most 120 characters.").waitFor();
    await field.press("Escape");

    title = "";
    // Makes the page load again, as the title was changed behind its back. The name now comes from
    // the thread's first prompt, and the page title stops before that prompt's last word.
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    await page.getByText("Where is the price for shipping worked out").first().waitFor();
    await expect.poll(() => page.title()).toBe("Where is the price for shipping worked");
  });

  test("a thread is restored at once, and archived with a word although its tab closes first", async () => {
    await open();
    await know({ archivedAt: at(1).toISOString() });
    const archived = page.getByText("This thread is archived.");
    await archived.waitFor();
    // Restoring also changes what threads.get answers from then on, so that asking again doesn't
    // bring the archived state back.
    bridge.answers["threads.setArchived"] = ({ threadId }) => {
      bridge.answers["threads.get"] = () => listedThread(1, { id: threadId });
      return null;
    };
    await page.getByRole("button", { name: "Restore" }).click();
    await archived.waitFor({ state: "detached" });

    await know({});
    await page.locator(`#thread-tab-${THREAD}`).waitFor();
    // Holds the answer back, so that the news from the directory overtakes it.
    const stored = Promise.withResolvers<null>();
    bridge.answers["threads.setArchived"] = () => stored.promise;
    await page.getByRole("button", { name: "Thread tools" }).click();
    await page.getByRole("menuitem", { name: "Archive" }).click();
    // Two, because the restoring above went through the same request.
    await expect.poll(() => bridge.requests("threads.setArchived")).toHaveLength(2);
    // The thread is reported as archived while the request is still open, and its pane closes on
    // that. The message must appear all the same when the answer comes, so it can't depend on the
    // pane.
    await know({ archivedAt: at(0).toISOString() });
    await page.locator(`[data-thread-pane="${THREAD}"]`).waitFor({ state: "detached" });
    stored.resolve(null);
    await page.getByText("Thread archived").waitFor();
    await expect.poll(() => page.evaluate(() => location.hash)).toBe("#/threads");
  });

  test("the undo keys take a change back from the composer, also once a prompt has left it", async () => {
    await open({
      "threads.setStarred": () => null,
      "runs.submit": ({ runId: id }) => ({ runId: id, status: "streaming" }),
    });
    await know({ isStarred: true });
    await page.getByRole("button", { name: "Thread tools" }).click();
    await page.getByRole("menuitem", { name: "Unstar" }).click();
    await page.getByRole("button", { name: "Undo" }).waitFor();
    await composer().click();
    await page.keyboard.type("Go on");
    await page.keyboard.press("Enter");
    await expect.poll(() => composer().textContent()).toBe("");
    // The composer is empty and has the focus. With the prompt gone there is no text to take back,
    // so the key has to reach the change before it: the star is removed, then set again.
    await page.keyboard.press("Control+z");
    const stars = () => bridge.requests("threads.setStarred").map(({ value }) => value);
    await expect.poll(stars).toEqual([false, true]);
  });

  test("a recap that was saved since is at hand, and an open dialog goes and comes with its thread", async () => {
    await open();
    const recap = { id: runId(2), text: "The cause is found.", createdAt: at(19).toISOString() };
    bridge.answers["threads.recaps"] = () => [];
    bridge.answers["threads.get"] = () => listedThread(1, { id: THREAD });
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await replayAll();
    const button = page.getByRole("button", { name: "Thread recap" });
    expect(await button.count()).toBe(0);
    // Both answers are in place before the change is announced: the record says that there is a
    // recap, and the second request delivers it.
    bridge.answers["threads.recaps"] = () => [recap];
    bridge.answers["threads.get"] = () => listedThread(1, { id: THREAD, hasRecap: true });
    bridge.stream("directory").item({ at: 0, kind: "change", threadId: THREAD });
    await button.click();
    await page.getByText("The cause is found.").waitFor();
    await button.click();

    const totals = page.getByRole("button", { name: /^Thread totals: Prompts 2 prompts/ });
    await totals.click();
    const dialog = page.getByRole("dialog", { name: "Statistics" });
    await dialog.waitFor();
    // Leaves for another page while the dialog is open. It has to go with the thread and, once the
    // hash names the thread again, to come back without a click.
    await page.evaluate(() => (location.hash = "/threads"));
    await dialog.waitFor({ state: "detached" });
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await dialog.waitFor();
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });

    await page.getByRole("button", { name: "Thread tools" }).click();
    await page.getByRole("menu").waitFor();
    await page.evaluate(() => (location.hash = "/threads"));
    await page.getByRole("menu").waitFor({ state: "detached" });
  });

  test("a link to nothing says so, and what fails to load can be tried again", async () => {
    await open();
    const failed = page.getByText("Could not load the answer").first();
    // Waiting for one stream first makes sure that the list is not empty. The list is complete
    // before the first failure, so streams that the page may open in response are not broken as
    // well.
    for (const stream of [await streamOf("replay"), ...streams("replay")]) stream.fail("transient");
    await failed.waitFor();
    // The last of these buttons belongs to the newest run, which is why the replay that follows is
    // that of run 2.
    await page.getByRole("button", { name: "Try again" }).last().click();
    await replay(runId(2), answeredRun(answers[1]!, 252_000));
    await page.getByText("Now the line is replaced.").waitFor();
    // The controller was away, and is back.
    (await streamOf("threadActivity")).fail("transient");
    // Nobody pressed a button for this run. The replay is served only if the page asks for it
    // again by itself after the activity stream has broken.
    await replay(runId(1), answeredRun(answers[0]!, 6_000));
    await failed.waitFor({ state: "detached" });

    // Set before the hash changes, because the page asks for the new thread as soon as it gets
    // there.
    bridge.answers["conversation.load"] = () => ({ ok: false, error: { kind: "not-found", message: "Gone." } });
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), runId(9));
    await page.getByRole("heading", { name: "No thread at this link" }).waitFor();
    await page.getByRole("button", { name: "Search threads" }).click();
    await page.getByRole("combobox").waitFor();
  });
});
