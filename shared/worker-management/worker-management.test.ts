/*
 * Checks what the worker schemas refuse, trim, drop or fill in when controls, receipts and
 * snapshots are parsed. The fixtures below are valid apart from the message that `control` lacks,
 * so each case varies one aspect of them.
 */
import { expect, test } from "vitest";
import { workerControlExchangeSchema, workerControlInputSchema, workerControlSchema } from "./worker-controls.ts";
import { workerSnapshotSchema } from "./worker-snapshot.ts";

const id = "0f0e0d0c-0b0a-0908-0706-050403020100";
const control = { id, workerId: "w1", action: "message" };
const snapshot = {
  workerId: "w1",
  description: "Look around",
  phase: "working",
  canMessage: true,
  canPause: true,
  canCancel: true,
  humanControls: true,
  revision: 0,
  updatedAt: 1,
};

test("a message needs words", () => {
  // Gives the text of the first issue, or undefined when the value is accepted.
  const faultOf = (value: unknown) => workerControlInputSchema.safeParse(value).error?.issues[0]?.message;
  expect(faultOf(control)).toBe("A message is required");
  // The extended schema must keep the refinement of the one it is built from: the added fields are
  // present, yet the missing message still fails.
  expect(workerControlSchema.safeParse({ ...control, authorId: "me", createdAt: 1 }).success).toBe(false);
  // Trimming comes before the length check, so blank text counts as empty.
  expect(faultOf({ ...control, message: " \n " })).toMatch(/too small/i);
  // The unknown key `more` is dropped instead of causing a failure.
  expect(workerControlInputSchema.parse({ ...control, message: " go on ", more: 1 })).toEqual({
    ...control,
    message: "go on",
  });
});

test("a pause keeps the message that came with it", () => {
  const pause = { ...control, action: "pause", message: "wait" };
  expect(workerControlInputSchema.parse(pause)).toEqual(pause);
});

test("an engine hands in at most 100 receipts", () => {
  const receipt = { id, workerId: "w1", action: "pause", status: "pause-requested", updatedAt: 1 };
  expect(workerControlExchangeSchema.parse({})).toEqual({ receipts: [] });
  expect(workerControlExchangeSchema.safeParse({ receipts: Array(100).fill(receipt) }).success).toBe(true);
  // A list that is too long is refused whole, not cut to 100.
  expect(workerControlExchangeSchema.safeParse({ receipts: Array(101).fill(receipt) }).success).toBe(false);
});

test("a snapshot fills in what a candidate leaves out, and bounds the list of files, not their number", () => {
  const read = workerSnapshotSchema.parse({ ...snapshot, candidate: { group: "g", status: "ready" } });
  // Defaults fill the list and the texts, while optional fields such as `revision` stay absent.
  expect(read.candidate).toEqual({ group: "g", status: "ready", changedFiles: [], stat: "", report: "" });

  // `fileCount` stays at 250 in both cases, so the length of `files` alone decides.
  const integrated = (files: number) => ({
    ...snapshot,
    integration: { outcome: "applied", files: Array(files).fill("a"), fileCount: 250 },
  });
  expect(workerSnapshotSchema.safeParse(integrated(100)).success).toBe(true);
  expect(workerSnapshotSchema.safeParse(integrated(101)).success).toBe(false);
});
