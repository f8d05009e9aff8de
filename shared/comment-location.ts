import { z } from "zod";
import { uuidSchema } from "./ids.ts";
import { isWorkspaceArtifactEntry } from "./workspace-artifacts.ts";

const ARTIFACT_ADDRESS_PREFIX = "/workspace/";

const capturedAt = z.iso.datetime({ offset: true });
const text = z.string().max(16_000);
const fraction = z.number().min(0).max(1);

/** A place in a prompt or an answer. */
const messageLocationSchema = z
  .object({
    kind: z.literal("message"),
    capturedAt,
    runId: uuidSchema,
    role: z.enum(["prompt", "response"]),
    partId: z.string().max(256).optional(),
    selectedText: text.min(1),
    matchText: text.optional(),
    startOffset: z.int().min(0),
    endOffset: z.int().min(1),
  })
  .refine(({ startOffset, endOffset }) => endOffset > startOffset, "The selection must not be empty.");

const codeLocationSchema = z.object({
  kind: z.literal("code"),
  capturedAt,
  repoId: uuidSchema,
  file: text,
  group: z.enum(["committed", "uncommitted"]).optional(),
  revision: text,
  selectedText: text,
  matchText: text.optional(),
  /** The lines around the selection, by which it is found again after the file changed. */
  nearbyText: z.string().max(48_000),
  /** In which of these lines the selection begins, counted from 0. */
  nearbyLine: z.int().min(0).optional(),
});

/** An element of a page in the live preview. */
const previewLocationSchema = z.object({
  kind: z.literal("preview"),
  capturedAt,
  url: z.string().max(8_000).refine(isPreviewAddress, "Not the address of a preview."),
  /** Credentials were taken out of the address, so it may not lead back to the page. */
  navigationRedacted: z.boolean().optional(),
  selector: text,
  text,
  screenshotId: uuidSchema.optional(),
  /** The picture itself, on its way to the store, which keeps it under a `screenshotId`. */
  screenshot: z
    .string()
    .max(1_500_000)
    .regex(/^data:image\/jpeg;base64,[A-Za-z0-9+/=]+$/)
    .optional(),
  /** How the person came to this state of the page. */
  steps: z.string().max(8_000).optional(),
});

/** A point of a shared wireframe, as fractions of the frame, and of the element under it. */
export const wireframeLocationSchema = z.object({
  kind: z.literal("wireframe"),
  capturedAt,
  wireframeId: uuidSchema,
  x: fraction,
  y: fraction,
  viewportWidth: z.int().min(1).max(20_000),
  viewportHeight: z.int().min(1).max(100_000),
  selector: text.optional(),
  offsetX: fraction.optional(),
  offsetY: fraction.optional(),
  text: text.optional(),
});
export type WireframeLocation = z.infer<typeof wireframeLocationSchema>;

/** A side conversation, by its first run. */
const contextualLocationSchema = z.object({ kind: z.literal("contextual"), capturedAt, runId: uuidSchema });

/** The place in a thread that a comment is pinned to. */
export const CommentLocationSchema = z.discriminatedUnion("kind", [
  messageLocationSchema,
  codeLocationSchema,
  previewLocationSchema,
  wireframeLocationSchema,
  contextualLocationSchema,
]);
export type CommentLocation = z.infer<typeof CommentLocationSchema>;

function isPreviewAddress(url: string): boolean {
  if (url.startsWith(ARTIFACT_ADDRESS_PREFIX)) {
    return isWorkspaceArtifactEntry(url.slice(ARTIFACT_ADDRESS_PREFIX.length));
  }
  return URL.canParse(url) && ["http:", "https:"].includes(new URL(url).protocol);
}
