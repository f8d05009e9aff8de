import { Refusal } from "#shared/refusal.ts";

export type WikiConflict = {
  expectedRevision: string | null;
  currentRevision: string | null;
  currentMarkdown: string | null;
  proposedMarkdown: string | null;
};

/** The space has moved on since the caller read it. Nothing was stored. */
export class WikiConflictError extends Refusal {
  readonly conflict: WikiConflict;

  constructor(conflict: WikiConflict) {
    super("The wiki changed since it was opened.");
    this.conflict = conflict;
  }
}

export class WikiAssetRefused extends Refusal {}
