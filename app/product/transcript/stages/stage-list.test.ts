/*
 * Drives the built page in a browser through three loads of one stage's transcript: the first
 * fails, the second is abandoned, the third is answered. The test holds the far end of each
 * stream, so it decides when a load fails, hangs or ends.
 */
import { expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { answeredRun } from "#test/recorded-runs.ts";
import { openCommentedThread, RUN, THREAD } from "../comments/fixtures/commented-thread.ts";

const COMMIT = "00000000-0000-4000-8000-000000000002";

describeWith("Chromium", "the stages of a turn", () => {
  const app = builtPage("index.html");

  test("one whose transcript failed says so, and one that was left while it loaded loads again", async () => {
    const { bridge, page } = await openCommentedThread(app, {
      stored: [],
      answer: "Hats.",
      answers: {
        "conversation.load": () => ({
          ok: true,
          snapshot: conversationOf({ id: THREAD, title: "Hats" }, [
            conversationRun({ id: COMMIT, parentRunId: RUN, botSlug: "commit" }),
            conversationRun({ id: RUN, submittedAt: new Date(Date.now() - 60_000) }),
          ]),
        }),
      },
    });
    const replays = () => bridge.streams.filter(({ spec }) => spec.kind === "replay" && spec.runId === COMMIT);
    // Waits until exactly so many replays of the commit were asked for and hands over the newest,
    // which ties each step to its own stream.
    const replay = async (count: number) => {
      await expect.poll(() => replays().length).toBe(count);
      return replays().at(-1)!;
    };
    const stage = page.getByTestId(`stage-${COMMIT}`);
    await stage.getByRole("button").first().click();
    (await replay(1)).fail("transient");
    await stage.getByText("Could not load what it did").waitFor();
    await stage.getByRole("button", { name: "Try again" }).click();
    // This stream is given neither an item nor an end, so the stage stays in its loading state
    // until the page itself lets go.
    const second = await replay(2);
    await stage.getByText("Loading what it did…").waitFor();

    // Out of sight, what is under way is given up after a while.
    await page.evaluate(() => {
      // Timers of exactly 10,000 ms now fire at once, which spares the test the real wait; others
      // keep their delay. This has to be in place before the hash changes, as timers already set
      // are not affected.
      const { setTimeout: later } = window;
      Object.assign(window, {
        setTimeout: (run: () => void, ms?: number) => later(run, ms === 10_000 ? 0 : ms),
      });
      location.hash = "/threads";
    });
    await expect.poll(() => second.closed).toBe(true);
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    // A third replay shows that coming back asks anew instead of waiting on the closed stream.
    const third = await replay(3);
    for (const [index, event] of answeredRun("Committed the hats.", 6_000).entries())
      third.item({ event, seq: index + 1 });
    third.end();
    await stage.getByText("Committed the hats.").waitFor();
  });
});
