/*
 * Turns the state of a loader into the sentence to show for it. `stateText` handles the loader's
 * own states and passes the rest to `problemText`, which also serves a problem on its own.
 */
import type { DbBrowserProblem } from "#shared/db-browser/types.ts";
import { NO_COPY } from "#shared/workspace/no-copy.ts";
import type { LoadState } from "./loader.ts";

/** Why there is no answer, and what helps. */
export function problemText(problem: DbBrowserProblem): string {
  switch (problem.status) {
    case "reviving":
      return "The sandbox is waking up…";
    case "not-materialized":
      return NO_COPY;
    case "service-stopped":
      return `The service ${problem.service} is stopped.`;
    case "engine-error":
      return problem.message;
  }
}

/** Null while all is well. */
export function stateText(state: LoadState): string | null {
  switch (state.status) {
    case "idle":
    case "loading":
    case "ok":
      return null;
    case "error":
      return state.message;
    // With the cases above ruled out, the type has narrowed to `DbBrowserProblem`.
    default:
      return problemText(state);
  }
}
