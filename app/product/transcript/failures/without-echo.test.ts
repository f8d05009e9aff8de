/*
 * Checks that withoutEcho drops a last answer which repeats the error of a failed run, and hands
 * back other runs as they are.
 */
import { expect, test } from "vitest";
import { INITIAL_STATE, type TranscriptState } from "#shared/events/transcript-state.ts";
import { withoutEcho } from "./without-echo.ts";

const text = (id: string, said: string) => ({ id, type: "text" as const, text: said, final: true });

test("an answer that only repeats why its run failed is left out, and any other stays", () => {
  // The last answer ends with a line break that the error lacks, so the two match only once
  // trimmed.
  const failed: TranscriptState = {
    ...INITIAL_STATE,
    status: "error",
    error: { code: "LOW", message: "Credit balance is too low" },
    parts: [text("1", "I begin."), text("2", "Credit balance is too low\n")],
    timeline: [
      { kind: "part", id: "1" },
      { kind: "part", id: "2" },
    ],
  };
  expect(withoutEcho(failed).timeline).toEqual([{ kind: "part", id: "1" }]);
  for (const other of [
    { ...failed, status: "done" as const },
    { ...failed, parts: failed.parts.slice(0, 1) },
  ]) {
    // Identity, not equality: a run with nothing to leave out must come back as the same object.
    expect(withoutEcho(other)).toBe(other);
  }
});
