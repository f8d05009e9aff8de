import type { ArtifactFeedbackManifest } from "./feedback-manifest.ts";
import type { ArtifactResponse } from "./feedback-response.ts";

/** Who looks at the artifact. */
export type Viewer = { id: string; name: string };

/** A revision in an artifact's history. */
export type ArtifactHistoryItem = {
  id: string;
  version: number;
  title: string;
  summary: string | null;
  created_at: string;
  parent_revision_id: string | null;
  restored_from_id: string | null;
  feedback_submission_id: string | null;
  run_id: string | null;
  /** Every revision on this device is the person's own. */
  author: null;
};

/** Feedback that the person sent. */
export type ArtifactSubmissionItem = {
  id: string;
  revision_id: string;
  summary: string;
  intent: "comment" | "revise";
  created_at: string;
};

/** The same with what became of it. */
export type ReviewSubmission = ArtifactSubmissionItem & {
  status: "pending" | "delivered" | "failed";
  /** Why no run was started. */
  error: string | null;
  run_id: string;
  runStatus: string | null;
  authorId: string;
  author: string;
};

/** What the artifact viewer shows beside a revision. */
export type ArtifactReview = {
  revision: { id: string; version: number; title: string; feedback: ArtifactFeedbackManifest };
  latestRevision: string;
  history: ArtifactHistoryItem[];
  /** Version 0 when nothing was saved yet. */
  draft: { response: ArtifactResponse; version: number };
  submissions: ReviewSubmission[];
  userId: string;
  canWrite: true;
};
