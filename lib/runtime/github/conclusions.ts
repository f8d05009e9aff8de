/**
 * How checks end that did not pass. What counts depends on the question, so these lists differ on purpose: a cancelled
 * check keeps a pull request from merging but says nothing to mend, and one that waits for a person is no failed job.
 */
export const BLOCKING_CONCLUSIONS: readonly (string | null)[] = ["failure", "error", "cancelled", "timed_out"];
export const ACTIONABLE_CHECK_CONCLUSIONS: readonly (string | null)[] = ["failure", "timed_out", "action_required"];
export const ACTIONABLE_JOB_CONCLUSIONS: readonly (string | null)[] = ["failure", "timed_out"];
