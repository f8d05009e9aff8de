/*
 * Builds what an agent gets back from reading, searching and writing wiki pages. Answers to reads
 * and searches are measured in bytes, and their lists are shortened from the end until they fit,
 * with a count of what was left out. Answers to refused writes carry the current text and revision
 * instead, so that the agent can try again, and say whether it has to read the page first.
 */
import type { WikiRead } from "#ipc/wiki.ts";
import { cutText } from "#shared/cut-text.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import { wikiPageUrl } from "./addresses.ts";
import type { LineRange } from "./document-lines.ts";
import { countWithin, numberDocumentLines, readDocumentLines } from "./document-lines.ts";
import type { HunkMisfit } from "./document-patch.ts";
import type { WikiListItem } from "./engine/types.ts";
import { wikiParentPath } from "./paths.ts";

/** Of an answer over 45,000 bytes a model sees only the ends. */
const ANSWER_BYTES = 44_000;
/** The rest is for what stands around the page. */
const READ_BYTES = 36_000;
/** What an agent gets of a page that it has to look at again. */
const RECOVERY_CHARS = 24_000;
/** The lines around those that a patch may have meant. */
const REGION = { before: 40, after: 120 };

/** An answer with as much of its lists as a model takes at once. The last may have all that the others leave. */
function fitting<Answer extends object>(answer: Answer, lists: readonly (keyof Answer)[]) {
  const cut = { ...answer };
  const leftOut: Partial<Record<keyof Answer, number>> = {};
  // Counts UTF-8 bytes of the JSON, not characters. Each list must be there, if only empty: a
  // missing one has no JSON, and byteLength throws on undefined.
  const sizeOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
  const entriesOf = (list: keyof Answer) => answer[list] as readonly unknown[];
  // What remains for the lists once all else is paid for. An answer of 60,000 bytes with 50,000 in
  // its lists leaves 44,000 - 60,000 + 50,000 = 34,000.
  let room = ANSWER_BYTES - sizeOf(answer) + lists.reduce((size, list) => size + sizeOf(entriesOf(list)), 0);
  for (const [index, list] of lists.entries()) {
    const entries = entriesOf(list);
    // Each list may take an even share of what is left. With room for 20,000 and four lists the
    // first gets up to 5,000; if it uses only 200, the next may take 19,800 / 3 = 6,600.
    const kept = entries.slice(0, countWithin(entries, room / (lists.length - index)));
    room -= sizeOf(kept);
    if (kept.length === entries.length) continue;
    // Only the shallow copy gets the shorter list, so the answer passed in keeps its own.
    Object.assign(cut, { [list]: kept });
    leftOut[list] = entries.length - kept.length;
  }
  return Object.keys(leftOut).length > 0 ? { ...cut, leftOut } : cut;
}

type ReadLines = { startLine?: number | undefined; endLine?: number | undefined };

export function wikiReadToolResult(read: WikiRead, scope: WikiScope, { startLine, endLine }: ReadLines) {
  const { page, space } = read;
  const { path, title, excerpt } = page;
  // A startLine of 0 is left out just like a missing one. The byte limit holds back room for the
  // lists before they are measured.
  const range = { ...(startLine && { startLine }), endLine, maxBytes: READ_BYTES };
  const { numberedContent: numberedMarkdown, ...lineRange } = readDocumentLines(read.markdown, range);
  const answer = {
    parentPath: page.parentPath,
    ancestors: read.ancestors.map(({ path, title }) => ({ path, title })),
    children: read.children.map(({ path, title, excerpt, childCount }) => ({ path, title, excerpt, childCount })),
    path,
    url: wikiPageUrl(path, scope),
    title,
    numberedMarkdown,
    lineRange,
    excerpt,
    currentCommit: read.revision,
    pageRevision: page.source_commit,
    links: page.outgoing_links,
    brokenLinks: page.broken_links,
    backlinks: read.backlinks,
    provenance: {
      spaceId: space.id,
      ownerKind: space.owner_kind,
      projectId: space.project_id,
      lastChangedAt: page.updated_at,
    },
  };
  // The order decides who gains: room that the earlier lists don't use passes on, and children
  // come last. Ancestors are never shortened.
  return fitting(answer, ["brokenLinks", "links", "backlinks", "children"]);
}

type FoundPage = WikiListItem & Pick<WikiRead["space"], "owner_kind" | "project_id"> & { space_name: string };

export function wikiSearchToolResult(pages: readonly FoundPage[], scope: WikiScope) {
  const found = pages.map((page) => ({
    path: page.path,
    url: wikiPageUrl(page.path, scope),
    parentPath: wikiParentPath(page.path),
    title: page.title,
    aliases: page.aliases,
    tags: page.tags,
    excerpt: page.excerpt,
    currentCommit: page.source_commit,
    links: page.outgoing_links,
    provenance: { space: page.space_name, ownerKind: page.owner_kind, projectId: page.project_id },
  }));
  // As the only list, the pages may fill all the room. The last ones go first, so the caller's
  // order decides which stay.
  return fitting({ pages: found }, ["pages"]);
}

type PageNow = Pick<WikiRead, "markdown" | "revision">;

/** Nothing was saved, since the wiki is not as the agent took it to be: how the page stands, if there is one. */
export function wikiWriteConflict(path: string, page: PageNow | null, head: string | null = null) {
  const numbered = page && numberDocumentLines(page.markdown);
  // The line numbers count towards the limit too. Without a page there is no text, so nothing is
  // cut and the revision falls back to head.
  const isCut = numbered !== null && numbered.length > RECOVERY_CHARS;
  return {
    status: "conflict",
    path,
    revision: page?.revision ?? head,
    nextOperation: page ? "update" : "create",
    numberedMarkdown: numbered && cutText(numbered, RECOVERY_CHARS),
    truncated: isCut,
    readRequired: isCut,
    message: page
      ? `No change was saved. The page already exists or changed. ${isCut ? "Read the full page first." : "Use the current content below."} Merge the intended changes and submit an update with this revision as baseRevision; do not repeat create or overwrite unrelated content.`
      : "No change was saved. The page no longer exists. Reassess whether to create it at this path.",
  };
}

/** Nothing was saved, since the patch does not fit: the part of the page that it was meant for. */
export function wikiPatchMismatch(path: string, { markdown, revision }: PageNow, misfit: HunkMisfit) {
  const whole = numberDocumentLines(markdown);
  // A region is looked for only when the whole page is too long. If no line of the patch is found,
  // the whole stands in again, and readRequired becomes true below.
  const region = whole.length > RECOVERY_CHARS ? hunkRegion(markdown, misfit) : null;
  const numbered = region?.numberedContent ?? whole;
  const readRequired = numbered.length > RECOVERY_CHARS;
  // The advice to read again is taken out, as it would contradict the next step given here.
  const reason = misfit.message.replace(" Read it again and create a fresh patch.", "");
  const shown = region ? "The page region around that hunk" : "The current page";
  const next = readRequired
    ? "The page is too long to return here; read the part you are changing with wiki_read_page startLine/endLine, then patch it."
    : `${shown} is below with line numbers. Build a fresh patch from it (context lines copied exactly, without the number prefixes) and submit it with this revision as baseRevision; no re-read is needed.`;
  // A region counts as truncated, yet a new patch can be built from it, so readRequired may be
  // false at the same time.
  return {
    status: "patch_mismatch",
    path,
    revision,
    nextOperation: "update",
    reason,
    numberedMarkdown: cutText(numbered, RECOVERY_CHARS),
    ...(region && {
      lineRange: { startLine: region.startLine, endLine: region.endLine, totalLines: region.totalLines },
    }),
    truncated: readRequired || region !== null,
    readRequired,
    message: `No change was saved: ${reason} ${next}`,
  };
}

/** The lines around the first one that the patch knows. */
function hunkRegion(markdown: string, { oldLines }: HunkMisfit): LineRange | null {
  const lines = markdown.split("\n").map((line) => line.trim());
  // Compared without outer spaces, so a wrong indent still finds its place. Blank lines are passed
  // over, since they would match almost anywhere.
  const known = oldLines.map((line) => line.trim()).find((line) => line && lines.includes(line));
  if (known === undefined) return null;
  const line = lines.indexOf(known) + 1;
  return readDocumentLines(markdown, {
    startLine: Math.max(1, line - REGION.before),
    endLine: line + REGION.after,
  });
}
