/*
 * Declares three tools through which an agent makes, revises and reads web artifacts, each an
 * entry of input schema, route and kind of change. The small field schemas at the top are shared,
 * so a limit changed there moves in several tools at once. A call goes through `ask` and then
 * `succeeded`; only reading reshapes the answer, turning base64 pictures among the files into
 * `images`.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";
import { ArtifactFeedbackManifest } from "#lib/web-artifacts/feedback-manifest.ts";
import { MAX_ARTIFACT_FILES } from "#lib/web-artifacts/file-rules.ts";
import { uuidSchema } from "#shared/ids.ts";
import { succeeded } from "./succeeded.ts";
import type { AskThread, Fields, ThreadTool } from "./tool.ts";

/**
 * Trimming comes before the length checks, so a title of blanks fails and the 200 characters are
 * counted without outer spaces.
 */
const title = z.string().trim().min(1).max(200);
const visibility = z.enum(["private", "public"]);
const slug = z.string().trim().min(1).describe("Its slug, its path `/a/…` or its full address.");
/**
 * Not trimmed, unlike `slug`: spaces at the edges of a file name are part of it.
 */
const path = z.string().min(1);
/** The type that counts is that of the file's extension. */
const file = z.object({ path, content: z.string(), content_type: z.string().optional().meta(NOT_TOLD) });

const feedback = ArtifactFeedbackManifest.optional().describe("Questions to the person. The guide tells the rest.");

export const createWebArtifactBodySchema = z.object({
  feedback: feedback.meta(NOT_TOLD),
  title,
  visibility: visibility.default("private").meta(NOT_TOLD),
  entry_path: path.default("index.html").meta(NOT_TOLD),
  files: z.array(file).min(1).max(MAX_ARTIFACT_FILES),
});

/**
 * `visibility` and `entry_path` have no defaults here, unlike when creating. A revision that
 * leaves them out stays distinguishable from one that asks for "private" or "index.html".
 */
export const publishWebArtifactBodySchema = z.object({
  feedback,
  base_revision: uuidSchema.optional(),
  change_summary: z.string().max(1_000).optional(),
  preserve_files: z.boolean().optional(),
  media: z
    .array(
      z.object({
        artifact: z.string().trim().min(1).max(500),
        path: path.max(512),
      }),
    )
    .max(12)
    .optional()
    .describe("Screenshots and recordings of this thread."),
  slug: slug.optional().describe("The artifact to revise."),
  title: title.optional(),
  visibility: visibility.optional().meta(NOT_TOLD),
  entry_path: path.optional().meta(NOT_TOLD),
  dir: z.string().trim().min(1).optional().describe("As `.artifacts/report`."),
  files: z
    .array(file.extend({ encoding: z.enum(["utf8", "base64"]).optional() }))
    .max(MAX_ARTIFACT_FILES)
    .optional(),
});

export const getWebArtifactBodySchema = z.object({
  revision: uuidSchema.optional(),
  slug,
  includeFiles: z.boolean().optional(),
  path: z.string().trim().min(1).max(500).optional().describe("With `includeFiles`, only this file."),
  offset: z.number().int().min(0).optional().describe("With `path`, the byte from which a long text goes on."),
});

/**
 * Both conditions must hold: an image type and base64 delivery. An SVG delivered as text fails the
 * literal and stays readable among the files.
 */
const pictureSchema = z.object({
  path: z.string(),
  contentType: z.string().startsWith("image/"),
  delivery: z.literal("base64"),
  content: z.string(),
});

/** An agent sees the artifact's pictures, in place of reading their bytes. */
async function showPictures(args: Fields, ask: AskThread): Promise<Fields> {
  const answer = await succeeded(ask(args));
  // A missing or malformed `files` becomes an empty list instead of an error, and the answer then
  // goes back untouched. Loose objects keep the fields that are not named here.
  const files = z.array(z.looseObject({})).catch([]).parse(answer["files"]);
  // A failed parse has no `data`, so the empty list drops that file. An HTML page and one base64
  // PNG give one picture.
  const pictures = files.flatMap((file) => pictureSchema.safeParse(file).data ?? []);
  if (pictures.length === 0) return answer;
  // The picture stays listed in `files` with its other fields, but without content, so its bytes
  // travel once, in `images`.
  return {
    ...answer,
    files: files.map((file) => (pictureSchema.safeParse(file).success ? { ...file, content: undefined } : file)),
    images: pictures.map(({ path, contentType, content }) => ({
      filename: path,
      mediaType: contentType,
      data: content,
    })),
  };
}

export const artifactTools = {
  create_web_artifact: {
    description: "Makes an artifact of the files that you give here.",
    input: createWebArtifactBodySchema,
    route: "POST /api/thread-mcp/create-web-artifact",
    changes: "records",
    waits: true,
    call: (args, ask) => succeeded(ask(args)),
  },
  publish_web_artifact: {
    description:
      'Publishes a folder of your workspace as an artifact or, with `slug`, as the next revision of one. Load the guide "artifacts" first.',
    input: publishWebArtifactBodySchema,
    route: "POST /api/thread-mcp/publish-web-artifact",
    changes: "records",
    waits: true,
    call: (args, ask) => succeeded(ask(args)),
  },
  get_web_artifact: {
    description:
      "Reads an artifact of any thread: its revisions, what the person said of it and, when asked, its files.",
    input: getWebArtifactBodySchema,
    route: "POST /api/thread-mcp/get-web-artifact",
    changes: "nothing",
    call: showPictures,
  },
} satisfies Record<string, ThreadTool>;
