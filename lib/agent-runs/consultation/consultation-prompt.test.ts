import { expect, test } from "vitest";
import { botConsultationPrompt, describeCommentLocation, modelConsultationPrompt } from "./consultation-prompt.ts";

const asked = {
  comment: " Why wool? ",
  rootComment: "Hats",
  priorReplies: ["Second\n- Ada: Yes", "First"],
  passage: "> wool",
};
const specialist = { persona: "You review.\n", handle: "reviewer", pinnedAt: "a code in this conversation" };

test("a consultant reads what the comment stands among, and then the comment", () => {
  expect(modelConsultationPrompt(asked)).toMatch(
    /^You were explicitly[^\n]*\n\nComment chain started with:\nHats\n\n> wool\n\nEarlier replies:\n- First\n- Second\n {2}- Ada: Yes\n\nComment to answer:\nWhy wool\?$/,
  );
  expect(botConsultationPrompt(asked, specialist)).toMatch(
    /^You review\.\n\nYou were @mentioned as @reviewer [\s\S]*\n\nThe comment thread is pinned on: a code[^\n]*\n\n> wool\n\nComment chain started with:\nHats\n\nEarlier replies:\n- Second\n {2}- Ada: Yes\n- First\n\nComment to answer:\nWhy wool\?$/,
  );
});

test("a long comment leaves no room for others, and others never cut it", () => {
  const whole = modelConsultationPrompt({ ...asked, comment: "x".repeat(40_000) });
  expect(whole).toHaveLength(32_000);
  expect(whole).not.toContain("Hats");
  const priorReplies = Array.from({ length: 50 }, (_, index) => `${index} ${"r".repeat(900)}`);
  const context = { ...asked, passage: "p".repeat(9_000), rootComment: "c".repeat(9_000), priorReplies };
  for (const prompt of [modelConsultationPrompt(context), botConsultationPrompt(context, specialist)]) {
    expect(prompt.length).toBeLessThanOrEqual(32_000);
    expect(prompt.endsWith("\nWhy wool?")).toBe(true);
  }
  expect(modelConsultationPrompt(context)).toContain("- 0 r");
  expect(botConsultationPrompt(context, specialist)).toContain("- 49 r");
});

const at = { capturedAt: "2026-03-01T12:00:00.000Z" };
const wireframe = { ...at, kind: "wireframe", wireframeId: crypto.randomUUID(), viewportWidth: 1, viewportHeight: 1 };
test.each([
  [{ ...wireframe, x: 0.333, y: 0.5 }, "a wireframe in this conversation, 33% from the left and 50% from the top"],
  [
    { ...wireframe, x: 0, y: 1, text: "Buy" },
    expect.stringMatching(/ 100% from the top, near the visible text "Buy"$/),
  ],
  [{ ...at, kind: "contextual", runId: crypto.randomUUID() }, "a By the way side conversation on this thread"],
  [{ kind: "code" }, null],
])("%j is %s", (location, text) => {
  expect(describeCommentLocation(location)).toEqual(text);
});
