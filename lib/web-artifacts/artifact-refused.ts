import { Refusal } from "#shared/refusal.ts";

/** Why an artifact can't be published or changed as asked. */
export class ArtifactRefused extends Refusal {}

/** Somebody published a newer revision than the one that a change was made from. */
export class ArtifactConflictError extends ArtifactRefused {}
