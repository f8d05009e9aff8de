/*
 * Checks how the prompt of an automatic run is parsed into a notice and shortened to one preview
 * line. The head, reason and times are read by position, the lines after them by their wording.
 */
import { expect, test } from "vitest";
import { promptPreview } from "./prompt-preview.ts";
import { parseWakeupNotice, SCHEDULE_NOTE_HEAD, WAKEUP_NOTE_HEAD } from "./wakeup-notice.ts";

test("the prompt of a scheduled run is read, without what is for the agent only", () => {
  // The space after the head and the CRLF line ends must not matter. The closing line stops the
  // reading, so the text after it stays out of `prompt`.
  const lines = [
    `${SCHEDULE_NOTE_HEAD} `,
    "Scheduled for: the nightly report",
    "Due 2026-03-01T08:00:00Z; it is now 2026-03-01T11:00:00Z.",
    "This is late by 3 hours: the machine was asleep.",
    "This is run 3 of at most 10 (schedule s-1).",
    "Write the report.",
    "",
    "Pick up where the thread left off. Do not greet.",
    "More for the agent.",
  ];
  expect(parseWakeupNotice(lines.join("\r\n"))).toEqual({
    kind: "schedule",
    reason: "the nightly report",
    dueAt: "2026-03-01T08:00:00Z",
    firedAt: "2026-03-01T11:00:00Z",
    lateBy: "3 hours",
    run: { number: 3, of: 10 },
    prompt: "Write the report.",
  });
});

test("a notice may lack everything but its first line, and other prompts are none", () => {
  const empty = { reason: "", dueAt: null, firedAt: null, lateBy: null, prompt: null, run: null };
  expect(parseWakeupNotice(WAKEUP_NOTE_HEAD)).toEqual({ kind: "wakeup", ...empty });
  // The head counts only as the first line; here it is the second.
  expect(parseWakeupNotice(`Look:\n${WAKEUP_NOTE_HEAD}`)).toBeNull();
});

// Without a reason, the title drops the separator as well.
test.each([
  [`${WAKEUP_NOTE_HEAD}\nYou asked to be woken for: the kettle\nMore.`, "Started by a wake-up · the kettle"],
  [SCHEDULE_NOTE_HEAD, "Scheduled run"],
  ["Boil **water**", "Boil water"],
])("%j is told in one line as %j", (prompt, line) => {
  expect(promptPreview(prompt)).toBe(line);
});
