/*
 * Sums up the code written in a thread's repositories as one board state. deriveDeliveryState
 * drops repositories without written code, gives each of the others a standing through
 * repoCodeState, and lets the most urgent standing in ORDER speak for the whole thread. How many
 * repositories remain and how they were merged change only the wording, not the state.
 */
import { type BoardDerivation, derived } from "./derived.ts";

/** How far the work in one of the thread's repositories has come. */
export type BoardRepository = {
  prStatus: "open" | "merged" | "closed" | null;
  commitCount: number;
  /** The work went into the project without a pull request. */
  mergedToProject: boolean;
  /** Commits came after what the pull request, or the merge, holds. */
  hasNewerCommits?: boolean;
};

type Delivery = "committed-no-pr" | "pr-needs-update" | "pr-open" | "merged-followup" | "done";

/** The most urgent first. */
const ORDER: readonly Delivery[] = ["committed-no-pr", "pr-needs-update", "pr-open", "merged-followup", "done"];

/**
 * An open pull request is asked for first, so it counts even where mergedToProject is set. Past
 * the second test only merged work is left, and newer commits decide whether it is finished.
 */
function repoCodeState({ prStatus, mergedToProject, hasNewerCommits = false }: BoardRepository): Delivery {
  if (prStatus === "open") return hasNewerCommits ? "pr-needs-update" : "pr-open";
  if (prStatus !== "merged" && !mergedToProject) return "committed-no-pr";
  return hasNewerCommits ? "merged-followup" : "done";
}

/** What is still to be done with the code that a thread wrote; null when it wrote none. */
export function deriveDeliveryState(repos: readonly BoardRepository[]): BoardDerivation | null {
  // A pull request marks a repository as written even when commitCount is 0; mergedToProject alone
  // does not.
  const written = repos.filter(({ commitCount, prStatus }) => commitCount > 0 || prStatus !== null);
  if (written.length === 0) return null;
  // Counted after the filter, so one repository with code beside an idle one still gets the
  // wording for a single repository.
  const several = written.length > 1;
  const standings = written.map(repoCodeState);
  // One merged pull request switches the wording for the whole thread to pull requests. If this is
  // true and the state is "done", each written repository went in through mergedToProject, which
  // the text "every repository merged into the project" relies on.
  const intoProject =
    written.some(({ mergedToProject }) => mergedToProject) && !written.some(({ prStatus }) => prStatus === "merged");
  // The "!" holds because standings is not empty here and ORDER lists each Delivery value; a new
  // value has to be added there too. Standings of "pr-open" and "committed-no-pr" together give
  // "committed-no-pr", which comes earlier in ORDER.
  switch (ORDER.find((standing) => standings.includes(standing))!) {
    case "committed-no-pr":
      return derived(
        "committed-no-pr",
        several
          ? "Committed because at least one repository has saved changes but no pull request."
          : "Committed because changes are saved on the branch, but no pull request is open.",
        "Merge the changes into your folder, or open a pull request for them.",
      );
    case "pr-needs-update":
      return derived(
        "pr-needs-update",
        several
          ? "PR needs update because newer commits are not yet included in at least one open pull request."
          : "PR needs update because newer commits are not yet included in the open pull request.",
        "Update the pull request so it includes the latest commits.",
      );
    case "pr-open":
      return derived(
        "pr-open",
        several
          ? "PR open because at least one repository still has an open pull request and no update is currently needed for it."
          : "PR open because the changes are in an open pull request and no update is currently needed.",
        "Review and merge the open pull request.",
      );
    case "merged-followup":
      return intoProject
        ? derived(
            "merged-followup",
            "Merged · follow-up because newer commits were made after the work merged into the project.",
            "Merge the newer work into the project.",
          )
        : derived(
            "merged-followup",
            "Merged · follow-up because newer commits were made after a pull request merged.",
            "Open or update a pull request for the newer work.",
          );
    case "done":
      return derived("done", doneReason(intoProject, several));
  }
}

function doneReason(intoProject: boolean, several: boolean): string {
  if (intoProject) {
    return several
      ? "Done because every repository merged into the project and there is no newer work."
      : "Done because the work merged into the project and there is no newer work.";
  }
  return several
    ? "Done because every repository merged and there is no newer work in any of them."
    : "Done because the pull request merged and there is no newer work.";
}
