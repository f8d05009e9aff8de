/*
 * Checks when a history is folded, how far, and from which run it then goes on. A scripted driver
 * stands in for the model, so the test sees the prompts it was asked and reads the anchor from the
 * usage recorded for the summary.
 */
import { expect, test, vi } from "vitest";
import type { ContextMessage } from "../run-payload.ts";
import type { Turn } from "./driver.ts";
import { fitHistory } from "./fit-history.ts";

/**
 * Four letters count as about one token, so the sizes below can simply be added up.
 */
const said = (runId: string, letter: string, tokens: number): ContextMessage => ({
  role: "assistant",
  text: letter.repeat(4 * tokens),
  runId,
  source: "thread-history",
});

async function fitInto8000(history: ContextMessage[]) {
  const answer = vi.fn(async (_: { prompt: string }) => ({ text: "## Goal\nShoes", tokens: {} as never }));
  const record = vi.fn<Turn["record"]>();
  const turn = { runId: "now", engineId: "codex:gpt", model: "gpt", emit() {}, record } as Partial<Turn> as Turn;
  const { signal } = new AbortController();
  const fitted = await fitHistory(history, { driver: { answer }, turn, signal, contextWindow: 10_000, longest: 8_000 });
  const summary = record.mock.calls.map(([usage]) => usage).find(({ kind }) => kind === "compactionSummary");
  return {
    fitted,
    prompts: answer.mock.calls.map(([{ prompt }]) => prompt),
    anchor: summary?.payload["tailStartRunId"],
  };
}

test("the oldest of a history that is too long in itself is summarized, and the next runs go on from there", async () => {
  const [old, recent, latest] = [said("1", "a", 4_000), said("2", "b", 2_500), said("3", "c", 1_000)];
  expect((await fitInto8000([old, recent, latest])).prompts).toEqual([]);

  // The four come to 9,500, over 8,000, so the oldest go until at most 4,000 are left: 5,500, then
  // 3,000.
  const more = said("4", "d", 2_000);
  const { fitted, prompts, anchor } = await fitInto8000([old, recent, latest, more]);
  expect(fitted.history).toEqual([expect.objectContaining({ source: "compaction-summary" }), latest, more]);
  expect(prompts.join("")).toContain(recent.text);
  expect(anchor).toBe("3");

  // Even the newest goes here, and with no run left to name, the anchor is the current turn's.
  const giant = await fitInto8000([old, said("5", "e", 9_000)]);
  expect(giant.fitted.history).toHaveLength(1);
  expect(giant.anchor).toBe("now");
});
