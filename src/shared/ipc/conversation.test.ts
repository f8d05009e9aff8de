/*
 * Checks the contract for loading a thread and for asking about its transcripts, by parsing sample
 * messages with the schemas and running no controller. One valid snapshot serves as the base, and
 * the failing cases each spoil a single field of it, so a refusal can only come from that field.
 */
import { expect, test } from "vitest";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { conversation } from "./conversation.ts";

const id = "11111111-2222-3333-4444-555555555555";
const snapshot = conversationOf({ id }, [
  conversationRun({
    id,
    status: "merged",
    mode: "research",
    parentRunId: id,
    queueIntent: "current_work",
    stageArtifacts: [{ kind: "implementer.result", payload: { ok: true }, updatedAt: new Date(0) }],
  }),
]);

const { reply } = conversation["conversation.load"];

test("a loaded thread keeps its dates and drops what the snapshot does not name", () => {
  // "place" stands for a stored field that the contract does not name. The parse must succeed
  // without it, not fail because of it.
  const stored = { ...snapshot, thread: { ...snapshot.thread, place: "sandbox" } };
  expect(reply.parse({ ok: true, snapshot: stored })).toEqual({ ok: true, snapshot });
});

test.each([
  ["a thread that is not there", { ok: false, error: { kind: "not-found", message: "Gone." } }, true],
  [
    "an instant that is still text",
    { ok: true, snapshot: { ...snapshot, thread: { ...snapshot.thread, createdAt: "1970" } } },
    false,
  ],
  [
    "an instant that is no time",
    { ok: true, snapshot: { ...snapshot, thread: { ...snapshot.thread, createdAt: new Date("?") } } },
    false,
  ],
  [
    "a run without its prompt",
    { ok: true, snapshot: { ...snapshot, runs: [{ ...snapshot.runs[0], prompt: undefined }] } },
    false,
  ],
])("%s", (_case, answer, fits) => {
  expect(reply.safeParse(answer).success).toBe(fits);
});

test("at most 200 transcripts are asked for at once", () => {
  const ask = (count: number) =>
    conversation["conversation.transcripts"].request.safeParse({ threadId: id, runIds: Array(count).fill(id) }).success;
  // The same id is repeated, so the limit counts entries, not distinct runs.
  expect([ask(200), ask(201)]).toEqual([true, false]);
});
