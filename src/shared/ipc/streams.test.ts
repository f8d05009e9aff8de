/*
 * Feeds values to the stream schemas in three tables: what a reader may ask for, what may travel
 * on a port, and which items a kind of stream yields. The first two compare only acceptance with a
 * boolean. The third compares the parsed value, because some item schemas drop unknown fields
 * where others refuse them.
 */
import { expect, test } from "vitest";
import {
  type StreamKind,
  streamItemSchemas,
  streamMessageSchema,
  streamOpenMessage,
  streamSpecSchema,
} from "./streams.ts";

const id = "0f0e0d0c-0b0a-0908-0706-050403020100";
/**
 * Has to pass `tarnEventSchema` and come out unchanged, since the item rows expect it back as it
 * went in.
 */
const event = { kind: "tool.output", data: { id: "1", chunk: "x", stream: "stdout" } };

test.each<[accepted: boolean, what: string, spec: object]>([
  [true, "500 cursors", { kind: "thread", threadId: id, cursors: Array(500).fill({ runId: id, fromSeq: null }) }],
  [false, "501 cursors", { kind: "thread", threadId: id, cursors: Array(501).fill({ runId: id, fromSeq: null }) }],
  [false, "a negative position", { kind: "thread", threadId: id, cursors: [{ runId: id, fromSeq: -1 }] }],
  [false, "an unknown field", { kind: "directory", threadId: id }],
  [false, "an unknown kind", { kind: "everything" }],
])("accepted %s: a stream with %s", (accepted, _, spec) => {
  expect(streamSpecSchema.safeParse(spec).success).toBe(accepted);
  // The opening message embeds the same spec schema, so both verdicts have to agree.
  expect(streamOpenMessage.safeParse({ stream: { streamId: id, spec } }).success).toBe(accepted);
});

test.each<[accepted: boolean, message: object]>([
  [true, { type: "item", payload: null }],
  [true, { type: "error", kind: "invalid", message: "x".repeat(4_096) }],
  [false, { type: "error", kind: "invalid", message: "x".repeat(4_097) }],
  [false, { type: "item", payload: null, more: 1 }],
  [false, { type: "end", payload: null }],
])("accepted %s: a port message of type $type", (accepted, message) => {
  expect(streamMessageSchema.safeParse(message).success).toBe(accepted);
});

// A numbered event matches the plain object in `threadStreamItemSchema`, which strips `more`. With
// `seq: null` only the strict form is left, so the same extra field refuses the item. The 400,004
// characters are a multiple of four and thus well-formed base64: they fail only by exceeding
// 400,000.
test.each<[kind: StreamKind, item: object, read: object | null]>([
  ["thread", { type: "open", runId: id, fromSeq: 0, more: 1 }, { type: "open", runId: id, fromSeq: 0 }],
  ["thread", { type: "event", runId: id, seq: 3, event, more: 1 }, { type: "event", runId: id, seq: 3, event }],
  ["thread", { type: "event", runId: id, seq: null, event }, { type: "event", runId: id, seq: null, event }],
  ["thread", { type: "event", runId: id, seq: null, event, more: 1 }, null],
  ["thread", { type: "event", runId: id, seq: 3, event: { kind: "unheard", data: {} } }, null],
  ["thread", { type: "reset", runId: id, reason: "resync" }, { type: "reset", runId: id, reason: "resync" }],
  ["directory", { at: 1, kind: "activity", label: null }, { at: 1, kind: "activity", label: null }],
  ["threadActivity", { at: 1, kind: "activity", more: 1 }, null],
  ["replay", { event, seq: null }, { event, seq: null }],
  ["replay", { event, seq: null, ts: 1 }, null],
  ["terminal", { type: "exit", code: null }, { type: "exit", code: null }],
  ["terminal", { type: "data", data: "TOKAwqM=" }, { type: "data", data: "TOKAwqM=" }],
  ["terminal", { type: "data", data: "plain text" }, null],
  ["terminal", { type: "data", data: "A".repeat(400_004) }, null],
])("an item of a %s stream: %j", (kind, item, read) => {
  // A refused item has no `data`, so null stands for refusal in the table. No item schema yields
  // null itself.
  expect(streamItemSchemas[kind].safeParse(item).data ?? null).toEqual(read);
});
