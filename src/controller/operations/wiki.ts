/*
 * Answers the wiki's operations from the controller's `wiki`. Changes carry `person()` as their
 * actor, set after the request's own fields so that no request can put another in its place.
 * Restoring, renaming and removing wrap the revision that they get back in an object.
 */
import { wiki as requests } from "#ipc/wiki.ts";
import { accountName } from "#lib/runtime/account-name.ts";
import { WikiConflictError } from "#lib/wiki/engine/refusals.ts";
import type { WikiActor } from "#lib/wiki/engine/types.ts";
import type { OperationEntries } from "./entry.ts";
import { storeEntry } from "./entry.ts";

export const wikiOperations = {
  openWiki: storeEntry(requests["wiki.open"].request, ({ wiki }, { scope }) => wiki.open(scope)),
  readWiki: storeEntry(requests["wiki.read"].request, ({ wiki }, page) => wiki.read(page)),
  saveWiki: storeEntry(requests["wiki.save"].request, async ({ wiki }, request) => {
    try {
      // Without the `await` the spread would copy nothing out of the promise, and the `catch`
      // would miss its rejection.
      return { status: "saved", ...(await wiki.save({ ...request, actor: person() })) };
    } catch (error) {
      // Only a conflict becomes an answer; other errors go on as failures.
      if (error instanceof WikiConflictError) return { status: "conflict", ...error.conflict };
      throw error;
    }
  }),
  wikiHistory: storeEntry(requests["wiki.history"].request, ({ wiki }, page) => wiki.history(page)),
  restoreWiki: storeEntry(requests["wiki.restore"].request, async ({ wiki }, request) => ({
    revision: await wiki.restore({ ...request, actor: person() }),
  })),
  renameWiki: storeEntry(requests["wiki.rename"].request, async ({ wiki }, request) => ({
    revision: await wiki.rename({ ...request, actor: person() }),
  })),
  removeWiki: storeEntry(requests["wiki.remove"].request, async ({ wiki }, request) => ({
    revision: await wiki.remove({ ...request, actor: person() }),
  })),
  uploadWikiAsset: storeEntry(requests["wiki.uploadAsset"].request, ({ wiki }, { base64, ...image }) =>
    wiki.uploadAsset({ ...image, bytes: Buffer.from(base64, "base64"), actor: person() }),
  ),
} satisfies OperationEntries;

/** Whom the wiki's history names for what is changed in the window. */
function person(): WikiActor {
  // `||` and not `??`, so that an empty account name becomes "You" too. The address lies under
  // `invalid`, a reserved ending that no mail reaches.
  return {
    userId: null,
    name: accountName() || "You",
    email: "you@tarnwick.invalid",
    source: "human",
  };
}
