/*
 * Defines the tools that list, search, read, change, move and archive wiki pages. Changes to an
 * existing page rest on the commit that a read gave: it goes back as `baseRevision`, so that a
 * page changed in the meantime can be noticed. A read therefore comes before an update, a move or
 * an archive. The schemas check the form of the arguments, not whether a page exists.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";
import { wikiMarkdownSchema, wikiPagePathSchema, wikiSaveFields } from "#shared/wiki/inputs.ts";
import { WIKI_PAGE_MAX_BYTES, WIKI_SEARCH_QUERY_MAX, WIKI_SEARCH_TAGS_MAX } from "#shared/wiki/limits.ts";
import type { ThreadTool } from "./tool.ts";

/**
 * Shared by the bodies below. `describe` in the search gives back a new schema, so its text
 * doesn't show up in the others.
 */
const scope = z.enum(["org", "project"]).optional();
/**
 * Full length and lower case: a shortened commit, or one in capitals, is refused.
 */
const revision = z.string().regex(/^[0-9a-f]{40}$/, "Use the `currentCommit` that `wiki_read_page` gave.");
const line = z.int().min(1).optional();

/**
 * Every field is optional, so an empty object passes. In `parentPath` null has a meaning of its
 * own, the top pages, and must not be dropped as if it were missing.
 */
export const wikiSearchBody = z.object({
  scope: scope.describe("`org` is the wiki that all projects share. Without it, the project's own is meant."),
  query: z.string().max(WIKI_SEARCH_QUERY_MAX).optional().describe("Few words: a page has to hold all of them."),
  pathPrefix: wikiPagePathSchema.optional(),
  parentPath: wikiPagePathSchema.nullish().describe("Null for the top pages."),
  tags: z.array(z.string()).max(WIKI_SEARCH_TAGS_MAX).optional(),
  brokenOnly: z.boolean().optional(),
  orphanedOnly: z.boolean().optional(),
  limit: z.int().min(1).max(50).optional(),
});

/**
 * Compares the two lines when both are given: 12 to 12 is one line and passes, 12 to 11 is
 * refused. Lines count from 1, so the `!` tests stand for a missing value.
 */
export const wikiReadBody = z
  .object({ scope, path: wikiPagePathSchema, startLine: line, endLine: line })
  .refine(({ startLine, endLine }) => !startLine || !endLine || endLine >= startLine, {
    path: ["endLine"],
    message: "endLine must be greater than or equal to startLine.",
  });

/**
 * Which fields go together depends on `operation`, but that is described here and not checked: a
 * parsed value may hold both `markdown` and `patch`, or neither. `baseRevision` may be null, as a
 * new page has no commit to start from.
 */
export const wikiProposeBody = z.object({
  scope,
  path: wikiSaveFields.path,
  parentPath: wikiSaveFields.parentPath.meta(NOT_TOLD),
  operation: z.enum(["create", "update"]),
  baseRevision: revision
    .nullish()
    .describe("For an update: the `currentCommit` that `wiki_read_page` gave, or the `revision` of a later answer."),
  markdown: wikiMarkdownSchema
    .optional()
    .describe("The whole page. Its first `#` heading is its title, and `[[guides/setup]]` links to another page."),
  patch: z
    .string()
    .max(WIKI_PAGE_MAX_BYTES)
    .optional()
    .describe(
      "For an update, in place of `markdown`:\n*** Begin Patch\n*** Update File: page.md\n@@\n a line that stays\n-a line that goes\n+a line that comes\n*** End Patch",
    ),
});

export const wikiMoveBody = z.object({
  scope,
  from: wikiPagePathSchema,
  to: wikiPagePathSchema,
  baseRevision: revision,
});
/**
 * `replacementPath` stays optional because the arguments can't tell whether other pages link to
 * this one.
 */
export const wikiArchiveBody = z.object({
  scope,
  path: wikiPagePathSchema,
  replacementPath: wikiPagePathSchema
    .optional()
    .describe("Where links to the page lead from now on. Needed when other pages link there."),
  baseRevision: revision,
});

/**
 * The tools that write are marked "records", which `mayChange` allows in any mode.
 */
export const wikiTools = {
  wiki_list_spaces: {
    description: "Lists the wikis of this computer. You can use the one that all projects share, and your project's.",
    input: z.object({}),
    route: "POST /api/thread-mcp/wiki-spaces",
    changes: "nothing",
  },
  wiki_search: {
    description: "Finds wiki pages by words, place or tags, the latest changed first.",
    input: wikiSearchBody,
    route: "POST /api/thread-mcp/wiki-search",
    changes: "nothing",
  },
  wiki_read_page: {
    description:
      "Reads a wiki page with line numbers, its place among other pages, and its links. Read a page before you change it. When `lineRange` ends before the last line, read on with `startLine`. `leftOut` counts what did not fit: look for it with `wiki_search`.",
    input: wikiReadBody,
    route: "POST /api/thread-mcp/wiki-read",
    changes: "nothing",
  },
  wiki_update_page: {
    description:
      "Creates a wiki page from complete Markdown, or changes one by a patch or its whole new text. When the page has changed since you read it, nothing is saved, and the answer holds the present text to merge with.",
    input: wikiProposeBody,
    route: "POST /api/thread-mcp/wiki-propose",
    changes: "records",
  },
  wiki_move_page: {
    description: "Moves a wiki page, with the pages below it, to another path.",
    input: wikiMoveBody,
    route: "POST /api/thread-mcp/wiki-move",
    changes: "records",
  },
  wiki_archive_page: {
    description: "Takes a wiki page, with the pages below it, out of the wiki. Its history stays.",
    input: wikiArchiveBody,
    route: "POST /api/thread-mcp/wiki-archive",
    changes: "records",
  },
} satisfies Record<string, ThreadTool>;
