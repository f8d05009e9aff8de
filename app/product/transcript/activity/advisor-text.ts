/*
 * Turns the code for an advisor's absence into a sentence for the person, by table, by prefix with
 * its detail filled in, or in general words.
 */
import type { AdvisorUnavailable } from "#shared/events/messages.ts";

const REASONS: Record<string, string> = {
  "model-unresolvable": "The advisor's model isn't available any more. Choose another one in the settings.",
  "credential-missing": "The advisor's provider isn't connected.",
  "build-failed": "The advisor could not be started.",
};

/** Why a run went on without its advisor. */
export function advisorUnavailableText({ reason }: Pick<AdvisorUnavailable, "reason">): string {
  // Own keys only, so that a reason such as `toString` does not find an inherited member.
  if (Object.hasOwn(REASONS, reason)) return REASONS[reason]!;
  // `turn-failed:3` gives `turn-failed` and `3`. Without a match both stay undefined.
  const [, kind, rest] = /^(credential-kind|turn-failed):(.*)$/s.exec(reason) ?? [];
  if (kind === "credential-kind") {
    return `The connected credential (${rest}) can't be used for the advisor model's provider.`;
  }
  if (kind === "turn-failed") {
    return `The advisor stopped after ${rest} consecutive failed turns; the rest of this run ran unadvised.`;
  }
  return "The advisor could not run for this turn.";
}
