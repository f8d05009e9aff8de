/*
 * Exercises the run ledger and the device ledger against a temporary database, first for replayed
 * receipts and then for token totals. Nothing is mocked but the `onRecorded` callback, so the
 * outcomes come from the SQL conditions and the canonical JSON comparison themselves.
 */
import { expect, test, vi } from "vitest";
import { temporaryRuns } from "#test/runs.ts";
import { DeviceUsage, Usage } from "./usage.ts";
import type { ModelCall, UsageWrite } from "./usage-write.ts";

const call = (payload: ModelCall, writeId?: string): UsageWrite => ({
  kind: "modelCall",
  payload,
  ...(writeId && { writeId }),
});

test("a receipt counts once, also when a later controller reads it again", async () => {
  const { database, submit } = await temporaryRuns();
  const { id } = submit();
  const usage = new Usage(database);
  usage.onRecorded = vi.fn();
  const write = { kind: "direct", writeId: "w", payload: { b: 1, a: { d: 2, c: 3 } } } as const;
  expect(usage.record(id, write)).toBe(true);
  const later = new Usage(database);
  // The keys come in another order, yet canonical JSON gives the same text, so this is a replay
  // and not a conflict. The new instance has to find it in the table.
  expect(later.record(id, { ...write, payload: { a: { c: 3, d: 2 }, b: 1 } })).toBe(false);
  expect(later.record(submit().id, write)).toBe(true);
  expect(usage.onRecorded).toHaveBeenCalledExactlyOnceWith(id, write);

  expect(() => later.record(id, { ...write, payload: { b: 2 } })).toThrow("Conflicting replay of a usage receipt.");
  expect(() => later.record("no-run", write)).toThrow("Run not found.");
  expect(() => later.record(id, call({ callId: "" }))).toThrow();

  const device = new DeviceUsage(database);
  // Device receipts have a table of their own, so the "w" that two runs already used is still free
  // here.
  expect([1, 1].map((tokens) => device.record("w", "shell_command", { tokens }))).toEqual([true, false]);
  expect(() => device.record("w", "shell_command", { tokens: 2 })).toThrow("Conflicting replay");
});

test("a run's tokens are those of the latest word about each of its own calls", async () => {
  const { database, submit } = await temporaryRuns();
  const [run, other] = [submit().id, submit().id];
  const usage = new Usage(database);
  const tokens = (inputTokens: number) => ({ inputTokens, cacheRead: 1 });
  // Call a keeps 20, since revision 1 is not above 2. Call b keeps 5, since a complete call yields
  // only to another complete one. Call c has a role and is skipped, which leaves 20 + 5 = 25.
  for (const told of [
    { callId: "a", revision: 2, status: "partial", tokens: tokens(20) },
    { callId: "a", revision: 1, status: "partial", tokens: tokens(10) },
    { callId: "b", revision: 0, status: "started" },
    { callId: "b", revision: 1, status: "complete", tokens: tokens(5) },
    { callId: "b", revision: 2, status: "partial", tokens: tokens(500) },
    { callId: "c", role: "advisor", tokens: tokens(1_000) },
  ] satisfies ModelCall[])
    usage.record(run, call(told));
  expect(usage.totalsForRuns([run, other])).toEqual(
    new Map([[run, { inputTokens: 25, outputTokens: 0, cacheRead: 2, cacheCreate: 0 }]]),
  );
});
