import { applyPatch, FILE_HEADERS_ONLY, formatPatch, structuredPatch } from "diff";
import type { LocalForumPostVersion } from "#ipc/forum.ts";

/** Texts that differ in more lines are stored as replaced: a closer look would hold up everything else. */
const MOST_EDITS = 1_000;

/** The patch that turns the body after an edit into the one before. */
export function reverseRevisionPatch(nextBody: string, previousBody: string): string {
  const patch =
    structuredPatch("post", "post", nextBody, previousBody, undefined, undefined, {
      context: 3,
      maxEditLength: MOST_EDITS,
    }) ?? replacement(nextBody, previousBody);
  return formatPatch(patch, FILE_HEADERS_ONLY);
}

/** The earlier bodies of a post, newest first, from its revisions in that order. */
export function rebuildPostVersions(
  liveBody: string,
  revisions: readonly { patch: string; createdAt: string }[],
): LocalForumPostVersion[] {
  let body = liveBody;
  return revisions.map(({ patch, createdAt }) => {
    const earlier = applyPatch(body, patch, { autoConvertLineEndings: false });
    if (earlier === false) throw new Error("Forum post revision chain is corrupt; a stored patch no longer applies.");
    body = earlier;
    return { body, editedAt: createdAt };
  });
}

/** A patch of one hunk that replaces the whole text. */
function replacement(from: string, to: string) {
  const removed = structuredPatch("post", "post", from, "").hunks[0]!;
  const added = structuredPatch("post", "post", "", to).hunks[0]!;
  const hunk = {
    ...removed,
    newStart: added.newStart,
    newLines: added.newLines,
    lines: [...removed.lines, ...added.lines],
  };
  return { ...structuredPatch("post", "post", "", ""), hunks: [hunk] };
}
