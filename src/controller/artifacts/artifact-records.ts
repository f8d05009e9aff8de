import { z } from "zod";
import { ArtifactFeedbackManifest } from "#lib/web-artifacts/feedback-manifest.ts";
import { revisionFileSchema } from "#lib/web-artifacts/revision-files.ts";

/** The workspace folder that an artifact was published from. */
export type ArtifactSource = { threadId: string; dir: string };

/** What belongs to an artifact's link, with the title and the entry of its current revision. */
export type WebArtifact = {
  id: string;
  /** Its link is `/a/<slug>`. */
  slug: string;
  threadId: string;
  runId: string | null;
  title: string;
  visibility: "private" | "public" | "revoked";
  status: "active" | "archived";
  entryPath: string;
  /** The id of the current revision. */
  revision: string;
  source: ArtifactSource | null;
  createdAt: string;
  revisedAt: string | null;
  fileCount: number;
};

/** What an artifact was at one time. It never changes. */
export const revisionSchema = z.object({
  id: z.string(),
  artifactId: z.string(),
  /** 1, 2, 3 … for each artifact. */
  version: z.int(),
  title: z.string(),
  entryPath: z.string(),
  files: z.array(revisionFileSchema),
  feedback: ArtifactFeedbackManifest,
  parentRevisionId: z.string().nullable(),
  restoredFromId: z.string().nullable(),
  runId: z.string().nullable(),
  summary: z.string().nullable(),
  createdAt: z.string(),
  feedbackSubmissionId: z.string().nullable(),
});
export type ArtifactRevision = z.infer<typeof revisionSchema>;
