import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import type { ThreadTool } from "./tool.ts";

const MAX_ARTIFACT_FILES = 50;

const title = z.string().trim().min(1).max(200);
const visibility = z.enum(["private", "public"]);
const slug = z.string().trim().min(1).describe("Its slug, its path `/a/…` or its full address.");
const path = z.string().min(1);
const file = z.object({ path, content: z.string(), content_type: z.string().optional() });

const value = z.union([
  z.string().max(16_000),
  z.number(),
  z.boolean(),
  z.array(z.string().max(1_000)).max(200),
  z.null(),
]);
const feedback = z
  .object({
    fields: z
      .array(
        z.object({
          id: z.string().regex(/^[a-z][\w.-]{0,79}$/i),
          label: z.string().trim().min(1).max(300),
          section: z.string().max(200).optional(),
          kind: z.enum(["text", "number", "choice", "multi-choice", "boolean", "ranking"]),
          options: z
            .array(z.object({ id: z.string().min(1).max(100), label: z.string().min(1).max(300) }))
            .max(100)
            .optional(),
          proposed: value.optional().describe("Your own proposal, which the person confirms or changes."),
          min: z.number().optional(),
          max: z.number().optional(),
          unit: z.string().max(50).optional(),
        }),
      )
      .max(80),
  })
  .optional()
  .describe("Questions that the person answers beside the artifact.");

export const createWebArtifactBodySchema = z.object({
  feedback,
  title,
  visibility: visibility.default("private"),
  entry_path: path.default("index.html"),
  files: z.array(file).min(1).max(MAX_ARTIFACT_FILES),
});

export const publishWebArtifactBodySchema = z.object({
  feedback,
  base_revision: uuidSchema.optional().describe("The revision that you read before you changed it."),
  change_summary: z.string().max(1_000).optional(),
  preserve_files: z.boolean().optional().describe("Keep the files of the base revision that you do not replace."),
  media: z
    .array(
      z.object({
        artifact: z
          .string()
          .trim()
          .min(1)
          .max(500)
          .describe("A screenshot or recording of this thread, by its address."),
        path: path.max(512).describe("Where it goes in the artifact."),
      }),
    )
    .max(12)
    .optional(),
  slug: slug.optional().describe("The artifact to revise. Without it you make a new one."),
  title: title.optional(),
  visibility: visibility.optional(),
  entry_path: path.optional(),
  dir: z.string().trim().min(1).optional().describe("The workspace folder that holds it, such as `.artifacts/report`."),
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
});

export const artifactTools = {
  create_web_artifact: {
    description: "Makes a new standalone page with an address of its own out of the files that you give here.",
    input: createWebArtifactBodySchema,
    route: "POST /api/thread-mcp/create-web-artifact",
  },
  publish_web_artifact: {
    description:
      "Publishes a standalone page from a folder of your workspace, as a new artifact or, with `slug`, as the next revision of one. The address stays the same. Write the files below `.artifacts/<name>/` first.",
    input: publishWebArtifactBodySchema,
    route: "POST /api/thread-mcp/publish-web-artifact",
  },
  get_web_artifact: {
    description:
      "Reads an artifact made in any thread: its revisions, the feedback that the person gave on it and, when asked, its files.",
    input: getWebArtifactBodySchema,
    route: "POST /api/thread-mcp/get-web-artifact",
    reads: true,
  },
} satisfies Record<string, ThreadTool>;
