/*
 * Checks two rules of AgentTurn without any agent program: when silence ends a run, and what is
 * recorded before real usage is known. The turns are bare objects with just the fields that these
 * paths touch, and fake timers stand in for the long waits.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Turn } from "../driver.ts";
import { NO_STEERING } from "../steering.ts";
import { AgentTurn } from "./agent-turn.ts";

test("an agent that falls silent is stopped, unless one of its tools is at work", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const end = vi.fn(async () => {});
  const prompt = { text: "Go.", images: [] };
  const turn = { steering: NO_STEERING, history: [], prompt, emit() {}, record() {} } as unknown as Turn;
  using leading = new AgentTurn({
    turn,
    signal: new AbortController().signal,
    agent: "Codex",
    send: async () => {},
    end,
  });

  leading.emit({ kind: "tool.call", data: { id: "1", name: "Bash", args: {}, startedAt: 0 } });
  vi.advanceTimersByTime(60 * 60_000);
  // The limit ran out every 15 minutes of this hour, and was restarted each time because call 1
  // was open.
  expect(end).not.toHaveBeenCalled();
  leading.emit({ kind: "tool.result", data: { id: "1", ok: true, elapsedMs: 0 } });
  leading.heard();
  vi.advanceTimersByTime(14 * 60_000);
  leading.heard();
  vi.advanceTimersByTime(14 * 60_000);
  // 28 minutes have passed since the result, but only 14 since the last sign of life. One more
  // minute reaches the limit.
  expect(end).not.toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  expect(end).toHaveBeenCalledOnce();
  expect(leading.endedEarly("")).toMatchObject({ message: expect.stringContaining("said nothing for 15 minutes") });
});

test("an agent that is stopped before it counts anything has used what it was sent", () => {
  const told: Record<string, unknown>[] = [];
  const record: Turn["record"] = ({ payload }) => void told.push(payload);
  const prompt = { text: "word".repeat(100), images: [] };
  const turn = { steering: NO_STEERING, systemPrompt: "", history: [], prompt, emit() {}, record } as unknown as Turn;
  const { signal } = new AbortController();
  using leading = new AgentTurn({ turn, signal, agent: "Codex", send: async () => {}, end: async () => {} });
  const none = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };
  leading.emit({ kind: "usage", data: none });
  // The 400 characters of the prompt are estimated as 100 tokens. The usage of zeros added no
  // record.
  expect(told).toMatchObject([{ status: "started", estimate: { inputTokens: 100 } }]);
  leading.emit({ kind: "usage", data: { ...none, inputTokens: 90 } });
  expect(told.at(-1)).toMatchObject({ status: "partial", tokens: { inputTokens: 90 } });
});
