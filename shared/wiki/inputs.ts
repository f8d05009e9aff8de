import { z } from "zod";
import { uuidSchema } from "../ids.ts";
import { WIKI_PAGE_MAX_BYTES, WIKI_PATH_MAX } from "./limits.ts";

/** The two sorts of wiki space: the organization's, and one for each project. */
export const wikiScopeShapes = {
  org: { kind: z.literal("org") },
  project: { kind: z.literal("project"), projectId: uuidSchema },
};
export const wikiScopeSchema = z.discriminatedUnion("kind", [
  z.object(wikiScopeShapes.org),
  z.object(wikiScopeShapes.project),
]);
export type WikiScope = z.infer<typeof wikiScopeSchema>;

/** A page path as someone wrote it, before it is normalized. */
export const wikiPagePathSchema = z.string().min(1).max(WIKI_PATH_MAX);
export const wikiMarkdownSchema = z.string().max(WIKI_PAGE_MAX_BYTES);

export const wikiSaveFields = {
  path: wikiPagePathSchema,
  /** With a parent, `path` is the page's name below it. */
  parentPath: wikiPagePathSchema.optional(),
  /** Without one, the page is created or updated as needed. */
  operation: z.enum(["create", "update"]).optional(),
  markdown: wikiMarkdownSchema,
};
