/*
 * Turns feedback on a revision into two texts: a Markdown comment that links to the revision, and
 * a prompt filled from a template. Both take the finished summary as it is and put the title on
 * one line.
 */
import { promptText } from "../prompt-text.ts";
import { onOneLine } from "./feedback-summary.ts";

type Feedback = {
  title: string;
  slug: string;
  revisionId: string;
  version: number;
  summary: string;
};

/** The feedback as a comment in the thread. */
export function artifactFeedbackComment({
  title,
  slug,
  revisionId,
  version,
  summary,
  intent,
}: Feedback & { intent: "comment" | "revise" }): string {
  // Brackets in a title could end the link's label early, so they go: `Plan [new]` at version 2
  // reads `Plan new · v2`.
  const link = `[${onOneLine(title).replaceAll(/[[\]]/g, "")} · v${version}](/a/${slug}?revision=${revisionId})`;
  const outcome = intent === "revise" ? "Requested an artifact revision." : "Comment only.";
  return `Feedback on ${link}\n\n${summary}\n\n${outcome}`;
}

/** The prompt that has an agent revise the artifact. */
export function artifactRevisionPrompt({
  title,
  slug,
  revisionId,
  version,
  submissionId,
  summary,
}: Feedback & { submissionId: string }): string {
  return promptText("web-artifacts/texts/revision-request.md", {
    title: onOneLine(title),
    slug,
    revision_id: revisionId,
    version,
    submission_id: submissionId,
    summary: `${summary}\n`,
  });
}
