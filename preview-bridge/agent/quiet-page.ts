import type { WindowLink } from "../core/window-link.ts";
import type { Step, StepResult } from "./step.ts";
import { waitFor, within } from "./wait-for.ts";

/** How long a page may take to begin with what it was asked for, such as a search that waits for the last key. */
const GRACE_MS = 1_200;

/** Waits until the page has finished reacting. One that goes on tells the agent what it is busy with. */
export async function waitForQuiet(
  { ms, quiet_ms }: Step<"wait">,
  quiet: WindowLink["quiet"],
  signal: AbortSignal,
): Promise<StepResult> {
  const ceiling = within(ms, { otherwise: 1_000, min: 1, max: 20_000 });
  const span = within(quiet_ms, { otherwise: 400, min: 120, max: 2_000 });
  const start = Date.now();
  let hasReacted = false;
  const settled = await waitFor(
    (elapsed) => {
      const { inflight, lastMutationAt } = quiet;
      hasReacted ||= inflight.size > 0 || lastMutationAt > start;
      const isStill = inflight.size === 0 && Date.now() - lastMutationAt >= span;
      if (!isStill || (!hasReacted && elapsed < Math.min(ceiling, GRACE_MS))) return null;
      return { detail: `page settled after ${elapsed}ms${hasReacted ? "" : " (nothing happened)"}` };
    },
    ceiling,
    signal,
  );
  if (settled) return settled;
  const sinceChange = Math.max(Date.now() - quiet.lastMutationAt, 0);
  return {
    detail: `still busy after ${ceiling}ms (${quiet.inflight.size} request(s) in flight, last DOM change ${sinceChange}ms ago)`,
  };
}
