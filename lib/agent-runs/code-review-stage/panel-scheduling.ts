import { sleep } from "#shared/waiting.ts";

/** By then the first reviewer has sent what all of them begin with, and the provider keeps it. */
const HEAD_START_MS = 8_000;
const STAGGER_MS = 1_500;

export type PanelPace = { headStartMs?: number | undefined; staggerMs?: number | undefined };

/** Starts the work on one item after another, the first well before the rest, and none once the signal has aborted. */
export async function runStaggeredPanel<Item, Result>(
  items: readonly Item[],
  run: (item: Item) => Promise<Result>,
  { headStartMs = HEAD_START_MS, staggerMs = STAGGER_MS, signal }: PanelPace & { signal: AbortSignal },
): Promise<Result[]> {
  const results = await Promise.all(
    items.map(async (item, index) => {
      if (index > 0) await sleep(headStartMs + (index - 1) * staggerMs, signal);
      return signal.aborted ? [] : [await run(item)];
    }),
  );
  return results.flat(1) as Result[];
}
