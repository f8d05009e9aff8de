/*
 * Checks which note each waiting message gets while a run is at work. Each row's partial runs are
 * queued behind one active run, turned into items by `pendingSteeringForRun`, and passed in order
 * to `steeringNotes`.
 */
import { expect, test } from "vitest";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { pendingSteeringForRun } from "../conversation/submit/pending-steering.ts";
import { steeringNotes } from "./steering-notes.ts";

const STEP = "Waiting for the next step";
const END = "Waiting for this work to end";
const file = (mediaType: string) => ({ attachments: [{ id: "file", filename: "file", mediaType, byteSize: 1 }] });

// Order matters in these rows: a text file holds up the plain message behind it, while two
// commands leave the third message free. SVG does not count as a picture.
test.each([
  ["words and pictures", [{}, file("image/png"), {}], [STEP, STEP, STEP]],
  ["a file, and what is behind it", [{}, file("text/plain"), {}], [STEP, END, END]],
  ["a drawing", [file("image/svg+xml")], [END]],
  ["commands, which hold nobody up", [{ prompt: "/goal Sell hats" }, { prompt: "/deep-test" }, {}], [END, END, STEP]],
])("%s", (_, waiting, expected) => {
  const items = pendingSteeringForRun({
    runId: "run",
    activeRunId: "run",
    injectedPrompts: [],
    cancellingRunIds: new Set(),
    followup: null,
    queuedRuns: waiting.map((run, index) => conversationRun({ id: `${index}`, queueIntent: "current_work", ...run })),
  });
  expect(steeringNotes(items)).toEqual(expected);
});
