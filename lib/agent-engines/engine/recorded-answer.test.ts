/*
 * Takes recordedAnswer through success, failure and abort and compares what it records: the
 * entries of one question share a callId, and the first carries an estimate of the input tokens.
 */
import { expect, test } from "vitest";
import type { RelayedUsage } from "#lib/agent-engines/usage-relay.ts";
import { recordedAnswer } from "./recorded-answer.ts";

const tokens = { inputTokens: 3, outputTokens: 1, cacheRead: 0, cacheCreate: 0 };

// In the stopped case the abort happens before the rejection reaches recordedAnswer, which
// therefore records no failure.
test.each<[string, string[], (stop: AbortController) => Promise<{ text: string; tokens: typeof tokens }>]>([
  ["answered", ["started", "complete"], async () => ({ text: "Yes.", tokens })],
  ["refused", ["started", "failed"], () => Promise.reject(new Error("No."))],
  // What was sent counts, since nothing more is told of it.
  ["stopped", ["started"], (stop) => Promise.reject(stop.abort())],
])("the ledger knows of a question beside the work that is %s", async (_, statuses, ask) => {
  const stop = new AbortController();
  const told: RelayedUsage[] = [];
  const helper = { engineId: "api:openai/gpt-9", model: "gpt-9", role: "summarizer", signal: stop.signal } as const;
  const record = (usage: RelayedUsage) => void told.push(usage);
  // recordedAnswer passes the error on after recording it. It is dropped here because only the
  // records are compared.
  await recordedAnswer({ ...helper, record }, "What now?", () => ask(stop)).catch(() => {});
  expect(told.map(({ payload }) => payload["status"])).toEqual(statuses);
  expect(told[0]!.payload).toMatchObject({ role: "summarizer", estimate: { inputTokens: 3 } });
  expect(new Set(told.map(({ payload }) => payload["callId"])).size).toBe(1);
  if (statuses.includes("complete")) expect(told[1]!.payload).toMatchObject({ tokens });
});
