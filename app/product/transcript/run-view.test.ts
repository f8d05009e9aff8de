/*
 * Opens a built page in Chromium with a streaming run, a queued prompt and an answer full of file
 * paths, then measures the layout in a narrow window. It checks the width of the waiting prompt
 * and that no path's button has slipped to a line below its path.
 */
import { expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { openCommentedThread, RUN, THREAD } from "./comments/fixtures/commented-thread.ts";

/**
 * Pads the number to the twelve digits of the last group, so 3 ends in 000000000003.
 */
const runId = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, "0")}`;

describeWith("Chromium", "a turn in a narrow window", () => {
  const app = builtPage("index.html");

  test("prompts that wait are as wide as the answer, in which each path keeps its button", async () => {
    const waiting = "Look at the orders of June as well, and mind those that were paid with a voucher";
    const runs = [
      conversationRun({ id: runId(3), status: "queued", queueIntent: "current_work", prompt: waiting }),
      conversationRun({ id: runId(2), status: "streaming", prompt: "Were real orders affected?" }),
      conversationRun({ id: RUN, prompt: "Which hats do we sell?" }),
    ];
    // Some of them end just before the end of a line.
    const paths = Array.from({ length: 40 }, (_, index) => `\`src/${"hat".repeat(1 + (index % 7))}${index}.ts\``);
    const { page } = await openCommentedThread(app, {
      stored: [],
      answer: paths.join(", "),
      answers: {
        "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD, title: "Hats" }, runs) }),
      },
    });
    await page.setViewportSize({ width: 420, height: 900 });
    await expect
      .poll(() => page.getByText(waiting).evaluate((prompt) => prompt.getBoundingClientRect().width))
      .toBeGreaterThan(250);

    const buttons = page.getByTestId("open-workspace-file-reference");
    // The measuring below happens once, without a retry, so all 40 buttons must be there first.
    await expect.poll(() => buttons.count()).toBe(paths.length);
    const loose = await buttons.evaluateAll((all) =>
      all
        .filter((button) => {
          const path = [...button.closest("p")!.querySelectorAll("code")][all.indexOf(button)]!;
          // A path that wraps has one rectangle per line. The button belongs beside the last of
          // them; a top edge below that bottom means that it wrapped alone.
          return button.getBoundingClientRect().top > [...path.getClientRects()].at(-1)!.bottom;
        })
        .map((button) => button.getAttribute("aria-label")),
    );
    expect(loose).toEqual([]);
  });
});
