import { Refusal } from "#shared/refusal.ts";

/** Why the artifact viewer gets no review, or could not change one. */
export class ArtifactReviewError extends Refusal {
  /** Of the answer to the viewer. */
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}
