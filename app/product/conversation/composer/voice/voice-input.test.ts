/*
 * Speaks a prompt to the built page, with a scripted recogniser and microphone in place of the
 * browser's. The test decides when words arrive and when listening ends, through an object that
 * the recogniser leaves on the window at each start. Every test begins in an open thread with a
 * recording under way. What counts is the text in the message box, the notice shown, and the
 * prompts that reach the bridge.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { model, providerStatus } from "#test/provider-records.ts";
import { type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

const THREAD = "00000000-0000-4000-8000-000000000001";

/** In the page, the recogniser says what the test tells it to: the real one asks a service on the internet. */
type Scripted = { starts: number; say(...words: string[]): void; end(error?: string): void };
declare global {
  interface Window {
    recogniser: Scripted;
  }
}

/** Runs in the page. The microphone hears a steady tone. */
function scriptSpeech(): void {
  // A single tone lifts some bars far above the rest, which the first test relies on when it
  // compares their heights.
  navigator.mediaDevices.getUserMedia = async () => {
    const audio = new AudioContext();
    const tone = audio.createOscillator();
    const output = audio.createMediaStreamDestination();
    tone.connect(output);
    tone.start();
    return output.stream;
  };
  class Recogniser {
    onresult = (_: unknown) => {};
    onerror = (_: unknown) => {};
    onend = () => {};
    /**
     * Each start puts a new object on the window but counts on from the last, so a test can wait
     * for a restart by its number.
     */
    start() {
      const starts = (window.recogniser?.starts ?? 0) + 1;
      window.recogniser = {
        starts,
        // Shaped like the browser's results: a list whose first entry has the transcript, with
        // isFinal on the list itself. Each call gives the whole list, so it replaces what was said
        // since the same start.
        say: (...words) =>
          this.onresult({ results: words.map((transcript) => Object.assign([{ transcript }], { isFinal: true })) }),
        end: (error) => {
          if (error) this.onerror({ error });
          this.onend();
        },
      };
    }
    /**
     * Does not end by itself, so that the test can see the time between the stop and the last
     * words.
     */
    stop() {}
    abort() {}
  }
  // Without the newer name, the page has to fall back on the prefixed one, which is the scripted
  // class.
  Object.assign(window, { SpeechRecognition: undefined, webkitSpeechRecognition: Recogniser });
}

describeWith("Chromium", "a prompt that is spoken", () => {
  const app = builtPage("index.html");
  let page: Page;
  let bridge: ScriptedBridge;

  beforeEach(async () => {
    const runs = [conversationRun({ id: THREAD })];
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({ codex: { state: "ready", models: [model("codex:one")] } }),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD }, runs) }),
      "runs.submit": ({ runId, intent: { prompt } }) => {
        // The same array answers "conversation.load", so a sent prompt is in the next snapshot.
        runs.unshift(conversationRun({ id: runId, prompt }));
        return { runId, status: "streaming" };
      },
    });
    page = await app.open({
      async prepare(opened) {
        // Has to run before the page's own code, which looks for the recogniser when the voice
        // input is set up.
        await opened.addInitScript(scriptSpeech);
        await bridgePage(opened, bridge);
      },
    });
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await begin();
  });

  const message = () => page.getByRole("textbox", { name: "Message" });
  const press = (name: string) => page.getByRole("button", { name }).click();
  const starts = () => page.evaluate(() => window.recogniser?.starts ?? 0);
  const say = (...words: string[]) => page.evaluate((said) => window.recogniser.say(...said), words);
  const end = (error?: string) => page.evaluate((reason) => window.recogniser.end(reason), error);
  async function begin(): Promise<void> {
    // The count goes on through a test, so a new recording shows as one more than before.
    const before = await starts();
    await press("Start voice input");
    await expect.poll(starts).toBe(before + 1);
  }

  test("its words come behind what is written, also after a silence, and can be changed or sent", async () => {
    const levels = page.getByRole("img", { name: "Live microphone level" }).locator("span");
    const heights = () => levels.evaluateAll((bars) => bars.map((bar) => bar.getBoundingClientRect().height));
    await expect.poll(async () => Math.max(...(await heights())) > 2 * Math.min(...(await heights()))).toBe(true);
    await say("add a", "dark mode");
    // Nobody has pressed stop, so this end counts as a silence: the recogniser starts again after
    // 200 ms, and "add a dark mode" is kept as the earlier part.
    await end();
    await expect.poll(starts).toBe(2);
    await say(" to the settings");
    await press("Stop & review");
    await page.getByText("Transcribing…").waitFor();
    // Replaces " to the settings" from the same start, and does not follow it. The doubled space
    // goes when the parts are joined.
    await say(" to the settings page");
    await end();
    await expect.poll(() => message().textContent()).toBe("add a dark mode to the settings page");
    // The keyboard types into whatever has the focus, so the next step needs the box to have it
    // back.
    await expect.poll(() => message().evaluate((field) => field === document.activeElement)).toBe(true);
    await page.keyboard.type(", please.");

    await begin();
    // The text now ends in a full stop, so a space is put before the new words.
    await say("Thanks");
    await press("Submit now");
    await end();
    await expect
      .poll(() => bridge.requests("runs.submit").map(({ intent }) => intent.prompt))
      .toEqual(["add a dark mode to the settings page, please. Thanks"]);
  });

  test.each([
    ["not-allowed", "We couldn’t start voice input. Check microphone access and try again."],
    ["network", "Speech can’t be turned into text here"],
    [undefined, "We couldn’t hear any speech. Try recording again."],
  ])("when it ends with %s, nothing is lost or sent, and the reason is told", async (error, told) => {
    if (error) await say("Keep this");
    else await press("Submit now");
    // An error is told first and closes the recording, so the end that follows is ignored and no
    // second notice comes.
    await end(error);
    await page.getByText(told).waitFor();
    await expect.poll(() => message().textContent()).toBe(error ? "Keep this" : "");
    expect(bridge.requests("runs.submit")).toEqual([]);
  });
});
