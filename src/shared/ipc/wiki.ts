/*
 * Defines the wiki's operations as pairs of request and reply schemas, with the types inferred
 * from them. Requests grow from one base that picks the space, to which a page path and the
 * revision that a change builds on are added. Replies share page, space and link shapes. A client
 * reads a revision first and sends it back with its change, so that a change made on an outdated
 * state can be told apart.
 */
import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { wikiPagePathSchema, wikiSaveFields, wikiScopeShapes } from "#shared/wiki/inputs.ts";
import { MAX_ASSET_BASE64_CHARS, WIKI_ASSET_NAME_MAX, WIKI_HISTORY_LIMIT } from "#shared/wiki/limits.ts";
import { operation } from "./envelope.ts";

const count = z.int().min(0);
const texts = z.array(z.string());
/** A commit of the space's repository. */
const revision = z.string().regex(/^[0-9a-f]{40}$/);

/**
 * Strict like the other objects here: a reply with a field that is not listed fails to parse, so a
 * new field has to be added to the schema before it is sent.
 */
export const wikiSpaceSchema = z.strictObject({
  id: uuidSchema,
  name: z.string(),
  slug: z.string(),
  owner_kind: z.enum(["org", "project"]),
  project_id: uuidSchema.nullable(),
  can_edit_policy: z.enum(["members", "admins"]),
  created_at: z.string(),
  updated_at: z.string(),
});
export type WikiSpace = z.infer<typeof wikiSpaceSchema>;

/**
 * Spread into both page shapes below, so a change here reaches the index, the read page and the
 * reply to a save.
 */
const links = {
  outgoing_links: z.array(z.strictObject({ path: z.string(), heading: z.string().nullable(), embed: z.boolean() })),
  /** An ambiguous link fits several pages, the others none. */
  broken_links: z.array(z.strictObject({ target: z.string(), ambiguous: z.boolean() })),
};
/**
 * Kept apart from the links because only summaries and the page of `wiki.read` carry it. The plain
 * page row does not.
 */
const hierarchy = { parentPath: z.string().nullable(), childCount: count };

/**
 * The short form for lists: the index, and the ancestors and children of a read page.
 */
export const wikiPageSummarySchema = z.strictObject({
  id: uuidSchema,
  path: z.string(),
  title: z.string(),
  aliases: texts,
  tags: texts,
  excerpt: z.string(),
  updated_at: z.string(),
  source_commit: z.string(),
  ...links,
  ...hierarchy,
});
export type WikiPageSummary = z.infer<typeof wikiPageSummarySchema>;

/**
 * Has no `parentPath` or `childCount`, so after a save these must come from a new read or index.
 * `source_commit` is any string here, while an asset's must be a full revision.
 */
export const wikiPageRowSchema = z.strictObject({
  id: uuidSchema,
  space_id: uuidSchema,
  path: z.string(),
  title: z.string(),
  aliases: texts,
  tags: texts,
  excerpt: z.string(),
  size_bytes: count,
  ...links,
  source_commit: z.string(),
  freshness_date: z.string().nullable(),
  archived_at: z.string().nullable(),
  created_at: z.string(),
  updated_at: z.string(),
});
export type WikiPageRow = z.infer<typeof wikiPageRowSchema>;

/**
 * Two nulls can occur: `space` itself, or the `head` inside it. The entries of `spaces` must be
 * sent without `created_at`, for the strict shape refuses it.
 */
export const wikiIndexSchema = z.strictObject({
  /** Its head is null before the first commit. */
  space: wikiSpaceSchema.extend({ head: revision.nullable() }).nullable(),
  spaces: z.array(wikiSpaceSchema.omit({ created_at: true })),
  pages: z.array(wikiPageSummarySchema),
});
export type WikiIndex = z.infer<typeof wikiIndexSchema>;

/**
 * Its assets differ from `wikiAssetSchema`: they bring the image in `url` and leave out size,
 * commit and creation time.
 */
export const wikiReadSchema = z.strictObject({
  space: wikiSpaceSchema,
  page: wikiPageRowSchema.extend(hierarchy),
  markdown: z.string(),
  revision,
  backlinks: z.array(z.strictObject({ path: z.string(), title: z.string() })),
  assets: z.array(
    z.strictObject({
      id: uuidSchema,
      path: z.string(),
      mime_type: z.string(),
      /** The image itself. */
      url: z.string().regex(/^data:image\/[a-z+.-]+;base64,/),
    }),
  ),
  ancestors: z.array(wikiPageSummarySchema),
  children: z.array(wikiPageSummarySchema),
});
export type WikiRead = z.infer<typeof wikiReadSchema>;

/**
 * Check `status` before reading on, since the two forms share no other field. A conflict is an
 * ordinary reply, not a failed operation, and each of its revisions and texts may be null.
 */
export const wikiSaveResultSchema = z.discriminatedUnion("status", [
  z.strictObject({ status: z.literal("saved"), space: wikiSpaceSchema, page: wikiPageRowSchema, revision }),
  /** The space changed since `baseRevision`, and nothing was stored. */
  z.strictObject({
    status: z.literal("conflict"),
    expectedRevision: revision.nullable(),
    currentRevision: revision.nullable(),
    currentMarkdown: z.string().nullable(),
    proposedMarkdown: z.string().nullable(),
  }),
]);
export type WikiSaveResult = z.infer<typeof wikiSaveResultSchema>;

/**
 * `sha` has the same form as the `revision` that `wiki.restore` takes, so it can be passed on
 * unchanged.
 */
export const wikiHistoryItemSchema = z.strictObject({
  sha: revision,
  authorName: z.string(),
  authorEmail: z.string(),
  committedAt: z.string(),
  message: z.string(),
});
export type WikiHistoryItem = z.infer<typeof wikiHistoryItemSchema>;

export const wikiAssetSchema = z.strictObject({
  id: uuidSchema,
  space_id: uuidSchema,
  path: z.string().startsWith("assets/"),
  mime_type: z.string(),
  size_bytes: count,
  source_commit: revision,
  created_at: z.string(),
});
export type WikiAsset = z.infer<typeof wikiAssetSchema>;

/**
 * The base of every wiki request; `extend` keeps it strict. `{}` passes, but `{ scope: { kind:
 * "project" } }` does not, for that kind needs its `projectId`.
 */
const space = z.strictObject({
  /** Absent for the organization's space. */
  scope: z
    .discriminatedUnion("kind", [z.strictObject(wikiScopeShapes.org), z.strictObject(wikiScopeShapes.project)])
    .optional(),
});
const page = space.extend({ path: wikiPagePathSchema });
/** The head that the change was made on; a newer one refuses it. */
const change = { baseRevision: revision };
/**
 * Has no conflict form, unlike the reply to a save. The revision has the form that a next change
 * needs as `baseRevision`.
 */
const changed = z.strictObject({ revision });

/**
 * Saving alone accepts a null `baseRevision`, which fits a space whose `head` is still null.
 * Restoring, renaming, uploading and removing need a real commit to build on. `wiki.read` may
 * answer null, so callers must handle a page that is not there.
 */
export const wiki = {
  "wiki.open": operation(space, wikiIndexSchema),
  "wiki.read": operation(page, wikiReadSchema.nullable()),
  "wiki.save": operation(space.extend({ ...wikiSaveFields, baseRevision: revision.nullable() }), wikiSaveResultSchema),
  "wiki.history": operation(page, z.array(wikiHistoryItemSchema).max(WIKI_HISTORY_LIMIT)),
  "wiki.restore": operation(page.extend({ revision, ...change }), changed),
  "wiki.rename": operation(space.extend({ from: wikiPagePathSchema, to: wikiPagePathSchema, ...change }), changed),
  "wiki.uploadAsset": operation(
    space.extend({
      name: z.string().max(WIKI_ASSET_NAME_MAX),
      mimeType: z.string().max(100),
      base64: z.string().max(MAX_ASSET_BASE64_CHARS),
      ...change,
    }),
    /** The Markdown shows the image. */
    z.strictObject({ asset: wikiAssetSchema, revision, markdown: z.string() }),
  ),
  /** Links to the page and its subpages lead to the replacement from then on. */
  "wiki.remove": operation(page.extend({ replacementPath: wikiPagePathSchema.optional(), ...change }), changed),
};
