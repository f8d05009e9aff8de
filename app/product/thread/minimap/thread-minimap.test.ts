/*
 * Opens a thread in a real browser and follows one jump from the map to an attachment. Only a
 * browser can show this, since the outcome depends on layout, clipping and scrolling.
 */
import { expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { openCommentedThread, RUN, THREAD } from "../../transcript/comments/fixtures/commented-thread.ts";

const SHOT = "00000000-0000-4000-8000-000000000009";

describeWith("Chromium", "the map of a thread", () => {
  const app = builtPage("index.html");

  test("leads to the files of a prompt, also where a long one is cut off", async () => {
    // Thirty lines make the prompt long enough to be cut off, and the image is named after them,
    // in the part that is hidden at first.
    const lines = Array.from({ length: 30 }, (_, index) => `${index + 1}. Look at hat ${index + 1}.`);
    const runs = [
      conversationRun({ id: RUN, prompt: "Which hats do we sell?", submittedAt: new Date() }),
      conversationRun({
        id: "00000000-0000-4000-8000-000000000002",
        prompt: [...lines, "", "They are in [Image 1: hats.png]."].join("\n"),
        attachments: [{ id: SHOT, filename: "hats.png", mediaType: "image/png", byteSize: 9 }],
        submittedAt: new Date(Date.now() - 60_000),
      }),
    ];
    const { page, bridge } = await openCommentedThread(app, {
      stored: [],
      answer: Array.from({ length: 60 }, (_, index) => `Hat ${index + 1} is warm.`).join("\n\n"),
      answers: {
        "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD, title: "Hats" }, runs) }),
      },
    });
    for (const stream of bridge.streams.filter(({ spec, closed }) => spec.kind === "replay" && !closed)) stream.end();
    const jump = page.getByRole("button", { name: "Jump to attachments 1" });
    await jump.focus();
    await page.keyboard.press("Enter");
    const file = page.getByRole("button", { name: "Open Image 1: hats.png" });
    await expect
      .poll(() =>
        file.evaluate((chip) => {
          // The hit test asks which element is really on top at a point just inside the chip's
          // corner, so a chip that is clipped or covered does not pass. The bound of 120 pixels
          // also requires that it was brought near the top of the window.
          const { left, top } = chip.getBoundingClientRect();
          return chip.contains(document.elementFromPoint(left + 4, top + 4)) && top < 120;
        }),
      )
      .toBe(true);
    // Selecting a piece does not mark it: the active piece is worked out from the scroll position,
    // so this also shows that the jump ended in the right place.
    await expect.poll(() => jump.getAttribute("aria-current")).toBe("location");
  });
});
