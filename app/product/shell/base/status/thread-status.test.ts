/*
 * Checks the labels of waiting threads, the fallback for unknown board states, and the tones of
 * runs and pull requests.
 */
import { expect, test } from "vitest";
import type { ThreadAttention } from "../thread-summary.ts";
import { boardStateStyle, boardStatusLabel } from "./board-state-style.ts";
import { prStatusTone, runStatusTone } from "./status-tones.ts";

// The plain label is for a thread without attention. A response reads as an answer unless its
// `need` is a review.
test.each<[Omit<ThreadAttention, "runId"> | null, string]>([
  [null, "Waiting on you"],
  [{ kind: "permission" }, "Waiting on you · approval"],
  [{ kind: "question" }, "Waiting on you · an answer"],
  [{ kind: "plan" }, "Waiting on you · a plan to review"],
  [{ kind: "response", need: "review" }, "Waiting on you · a result to check"],
  [{ kind: "response" }, "Waiting on you · an answer"],
])("a thread that waits with %o reads %j", (attention, label) => {
  const thread = { boardState: "waiting-on-you", attention: attention && { ...attention, runId: "run" } } as const;
  expect(boardStatusLabel(thread)).toBe(label);
});

// "constructor" is a name that plain objects inherit, so a bare property lookup would find
// something for it; it must fall back like any unknown state.
test.each(["constructor", "lost", null, undefined])("the board state %s reads as a conversation", (state) => {
  expect(boardStateStyle(state)).toMatchObject({ label: "Conversation", tone: "neutral", text: "text-neutral" });
});

test("runs and pull requests have the tones of threads", () => {
  // `map` also passes the index, which `runStatusTone` ignores; `prStatusTone` would take it for
  // `needsUpdate`.
  expect(["running", "done", "failed", "awaiting", "queued"].map(runStatusTone)).toEqual([
    "active",
    "success",
    "danger",
    "attention",
    "neutral",
  ]);
  expect(prStatusTone("merged", true)).toBe("review");
  expect(prStatusTone("closed", true)).toBe("danger");
  expect(prStatusTone("open", true)).toBe("attention");
  expect(prStatusTone("open")).toBe("success");
});
