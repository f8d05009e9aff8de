/*
 * Draws the lists of versions and of sent feedback, and judges from a submission's state what to
 * tell the person and whether to keep looking. Both lists are replaced whole from one review, so
 * nothing of an earlier drawing remains. The functions on a submission read only what they are
 * given, which lets the page use them outside the lists too. Restoring a version goes through the
 * review service and then loads the viewer at the newest revision.
 */
import type { ArtifactHistoryItem, ArtifactReview, ReviewSubmission } from "#lib/web-artifacts/review.ts";
import { button, config, make, momentText, part, viewerAddress } from "./page.ts";
import { reviewService } from "./review-service.ts";

/** Draws the artifact's versions, and the feedback that was sent on any of them. */
export function drawHistory({ history, latestRevision, submissions }: ArtifactReview): void {
  part("versions").replaceChildren(...history.map((version) => versionRow(version, latestRevision)));
  // Submissions name their revision by id only. One that the history does not hold shows as "v?".
  const versionOf = (id: string) => history.find((revision) => revision.id === id)?.version ?? "?";
  const sent = submissions.map((submission) =>
    make(
      "li",
      { className: "comment" },
      make(
        "p",
        { className: "note quiet" },
        `v${versionOf(submission.revision_id)} · ${momentText(submission.created_at)}`,
      ),
      make("pre", {}, submission.summary),
      make("p", { className: "note" }, outcomeText(submission)),
    ),
  );
  part("submissions").replaceChildren(...(sent.length > 0 ? sent : [make("li", { className: "quiet" }, "None yet.")]));
}

function versionRow({ id, version, summary, created_at: at }: ArtifactHistoryItem, latest: string): HTMLElement {
  const refused = make("p", { className: "problem", role: "alert" });
  const restore = async () => {
    try {
      // The newest revision known when the row was drawn goes along as the base.
      await reviewService.restore(id, latest);
      // An address without a revision leads to the newest, and the full load reads everything
      // again.
      location.assign(viewerAddress());
    } catch (error) {
      // The message stays in the row of the version concerned, and the alert role has screen
      // readers speak it.
      refused.textContent = (error as Error).message;
    }
  };
  const open = make("a", { className: "link", href: viewerAddress(id) }, "Open");
  return make(
    "li",
    { className: "version" },
    make("strong", {}, `v${version}`),
    make("span", {}, summary ?? "", make("small", { className: "note quiet" }, momentText(at))),
    make(
      "span",
      { className: "line" },
      id === config.revision ? make("span", { className: "note quiet" }, "Shown") : open,
      id === latest ? null : button("Restore", () => void restore()),
    ),
    refused,
  );
}

/** Whether the agent may still publish what the person asked for. */
export function isAwaited({ intent, status, runStatus }: ReviewSubmission): boolean {
  // A submission without a run status counts as awaited, since the empty string is not among the
  // ends. A revise that is pending without a run gives true, one that is streaming true, one that
  // is done false.
  return (
    intent === "revise" && status !== "failed" && !["done", "error", "cancelled", "merged"].includes(runStatus ?? "")
  );
}

/**
 * Kept apart from isAwaited, which is false for these two ends, so that a caller can go on looking
 * after them.
 */
export function hasEndedEarly({ runStatus }: ReviewSubmission): boolean {
  return runStatus === "error" || runStatus === "cancelled";
}

export function outcomeText({ intent, status, error, runStatus }: ReviewSubmission): string {
  if (intent === "comment") return "Your comments are in the thread.";
  // Asked before the run status: without a run the switch would reach its default and promise a
  // revision.
  if (status === "failed") return `Your feedback is in the thread, but no revision was started: ${error}`;
  switch (runStatus) {
    case "streaming":
      return "The agent is revising the artifact.";
    case "done":
      return "The agent has finished. Its answer is in the thread.";
    case "error":
    case "cancelled":
      return "The revision ended early. The thread tells why.";
    // Also where a submission lands that has no run status yet.
    default:
      return "The agent revises the artifact once its current work is done.";
  }
}
