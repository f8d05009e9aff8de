/** How often a commit that a hook blocked goes back to the agent. */
export const COMMIT_GATE_MAX_ATTEMPTS = 3;

/** Asks the agent to repair what kept its work from being committed. */
export function commitGateHookMessage(
  hookOutput: string,
  blockedBy: string,
  { autoCommit = true }: { autoCommit?: boolean } = {},
): string {
  const next = autoCommit
    ? "your changes are committed automatically once you finish cleanly"
    : "then make the commit that the person asked for with `thread_commit`";
  return `Your commit was blocked by the ${blockedBy}. Fix the issues below; ${next}. Do not repeat or re-send the summary you already gave before this automatic commit check. After repairing and verifying the hook failure, report only the commit-repair delta.\n\n${hookOutput}`;
}
