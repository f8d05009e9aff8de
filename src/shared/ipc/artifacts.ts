import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { runAttachmentItemSchema, runAttachmentKindSchema } from "#shared/product/run-attachment.ts";
import { WORKSPACE_ARTIFACT_PREFIX } from "#shared/workspace-artifacts.ts";
import { noRequest, operation } from "./envelope.ts";

/** The pages of a thread lie below this and its id. */
export const WORKSPACE_ARTIFACTS_ROUTE = "/api/workspace/artifacts/";

/** What the controller's artifact service answers on the window app's origin, beside the writes of a review. */
const ARTIFACT_PATHS = [
  /^\/a\/[^/]+(?:\/|$)/,
  /^\/api\/artifacts\/[^/]+$/,
  /^\/api\/artifact-review\/[^/]+$/,
  /^\/api\/workspace\/artifacts\/[^/]+\/./,
];
const ARTIFACT_WRITE_PATH = /^\/api\/artifact-review\/[^/]+\/(?:draft|submit|restore)$/;

/** Whether main hands a request for this path to the artifact service. */
export function isArtifactHttpPath(path: string): boolean {
  return isArtifactWritePath(path) || ARTIFACT_PATHS.some((pattern) => pattern.test(path));
}

/** Whether a request for this artifact path may change something; all the others only read. */
export function isArtifactWritePath(path: string): boolean {
  return ARTIFACT_WRITE_PATH.test(path);
}

const count = z.int().min(0);
const measure = z.number().min(0).nullable();

export const localArtifactLibraryItemSchema = z.strictObject({
  id: uuidSchema,
  title: z.string().min(1).max(200),
  /** The public key, by which links name the artifact. */
  slug: uuidSchema,
  visibility: z.enum(["private", "public", "revoked"]),
  createdAt: z.string(),
  revisedAt: z.string().nullable(),
  fileCount: count,
  thread: z.strictObject({ id: uuidSchema, title: z.string().nullable() }),
});
export type LocalArtifactLibraryItem = z.infer<typeof localArtifactLibraryItemSchema>;

/** A page that was opened in a thread's preview. */
export const artifactPreviewSchema = z.strictObject({
  status: z.literal("ok"),
  root: z.string().startsWith(WORKSPACE_ARTIFACTS_ROUTE),
  filePath: z.string().max(1_024).startsWith(WORKSPACE_ARTIFACT_PREFIX),
  /** Of the page in the workspace, or of the published one when it was not published from there. */
  url: z
    .string()
    .max(4_096)
    .regex(/^\/(?:api\/workspace\/artifacts|a)\//),
});
export type ArtifactPreview = z.infer<typeof artifactPreviewSchema>;

/** Something that a run made, as lists show it. */
export const localProducedAttachmentSchema = z.strictObject({
  id: z.string().min(1).max(200),
  kind: runAttachmentKindSchema,
  url: z.string().max(1_024),
  contentType: z.string().max(255).nullable(),
  sizeBytes: measure,
  segment: z.string().max(2_000).nullable(),
  durationMs: measure,
  posterUrl: z.string().max(1_024).nullable(),
  title: z.string().max(1_000).nullable(),
  createdAt: z.string(),
});
export type LocalProducedAttachment = z.infer<typeof localProducedAttachmentSchema>;

/** The same with all that is known about it. */
export const localRunAttachmentSchema = runAttachmentItemSchema.extend(localProducedAttachmentSchema.shape).strict();
export type LocalRunAttachment = z.infer<typeof localRunAttachmentSchema>;

/** What one run made. */
const RUN_ATTACHMENTS_MAX = 500;

export const artifacts = {
  "artifacts.list": operation(noRequest, z.array(localArtifactLibraryItemSchema).max(500)),
  /** A page of the workspace by its path, or a published artifact by its slug. */
  "workspace.artifactPreview": operation(
    z.union([
      z.strictObject({ threadId: uuidSchema, filePath: z.string().min(1).max(1_024) }),
      z.strictObject({ threadId: uuidSchema, slug: uuidSchema }),
    ]),
    artifactPreviewSchema,
  ),
  "runs.threadAttachments": operation(
    z.strictObject({
      threadId: uuidSchema,
      cursor: z.string().max(500).optional(),
      /** How many runs the page covers. */
      limit: z.int().min(1).max(50).default(20),
    }),
    z.strictObject({
      groups: z
        .array(
          z.strictObject({
            runId: uuidSchema,
            items: z.array(localProducedAttachmentSchema).max(RUN_ATTACHMENTS_MAX),
          }),
        )
        .max(50),
      /** In the whole thread. */
      totalCount: count,
      /** Null on the last page. */
      nextCursor: z.string().nullable(),
    }),
  ),
  "runs.producedAttachments": operation(
    z.strictObject({ runIds: z.array(uuidSchema).min(1).max(25) }),
    z.record(uuidSchema, z.array(localRunAttachmentSchema).max(RUN_ATTACHMENTS_MAX)),
  ),
};
