import { z } from "zod";

const count = z.int().min(0);

/** The diff of one commit, or why none is shown. Sizes are bytes of UTF-8. */
export const commitDiffPayloadSchema = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("text"),
    /** A unified diff. When the whole diff is too large, whole files are left out of it. */
    diff: z.string(),
    truncated: z.boolean(),
    /** Names what the diff shows, so that comments and marks of a review stay with it: a commit's sha. */
    reviewKey: z.string(),
    totalBytes: count,
    shownBytes: count,
    totalFiles: count,
    shownFiles: count,
  }),
  /** Not even one file's part fits. */
  z.object({ kind: z.literal("too-large"), size: count, limit: count, totalFiles: count }),
]);
export type CommitDiffPayload = z.infer<typeof commitDiffPayloadSchema>;
