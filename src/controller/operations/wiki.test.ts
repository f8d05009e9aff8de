/*
 * Takes one page through saving, moving, removing and restoring, and parses the replies with the
 * schemas that the window uses. Changes name the revision that they build on, so the order of the
 * steps counts: the first head is used again to bring about a conflict and a refusal, and later
 * steps ask for a fresh one.
 */
import { expect, test } from "vitest";
import type { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { wiki as operations } from "#ipc/wiki.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { failureReply } from "./failure-reply.ts";
import { run } from "./run.ts";

type Reply<Name extends keyof typeof operations> = z.output<(typeof operations)[Name]["reply"]>;

test("the window gets every answer of the wiki in the form that it takes", async () => {
  const controller = await temporaryController();
  const ask = async <Name extends keyof typeof operations>(name: Name, operation: ControllerOperation, input: object) =>
    operations[name].reply.parse(await run(controller, operation, input, null)) as Reply<Name>;

  const { space } = await ask("wiki.open", "openWiki", {});
  const page = { path: "Notes", markdown: "# Notes", baseRevision: space!.head };
  const saved = await ask("wiki.save", "saveWiki", page);
  expect(saved).toMatchObject({ status: "saved", page: { path: "notes" } });
  // `page` still names the head from before the first save. A save on an old head is answered with
  // the conflict and the person's text, not with an error.
  expect(await ask("wiki.save", "saveWiki", { ...page, markdown: "Mine" })).toMatchObject({
    status: "conflict",
    currentRevision: (saved as { revision: string }).revision,
    proposedMarkdown: "Mine",
  });
  // A removal on the same old head does fail, and `failureReply` turns that error into the
  // refusal.
  const stale = run(controller, "removeWiki", { path: "notes", baseRevision: space!.head }, null);
  const refusal = await stale.catch((error) => failureReply("removeWiki", error));
  expect(refusal).toMatchObject({ error: "The wiki changed since it was opened.", acceptance: "rejected" });

  const revision = async () => (await controller.wiki.open()).space!.head;
  const image = { name: "a.png", mimeType: "image/png", base64: btoa("image"), baseRevision: await revision() };
  const { markdown } = await ask("wiki.uploadAsset", "uploadWikiAsset", image);
  await ask("wiki.save", "saveWiki", { ...page, markdown, baseRevision: await revision() });
  expect(await ask("wiki.read", "readWiki", { path: "notes" })).toMatchObject({ assets: [{ mime_type: "image/png" }] });
  await ask("wiki.rename", "renameWiki", { from: "notes", to: "a/notes", baseRevision: await revision() });
  const history = await ask("wiki.history", "wikiHistory", { path: "a/notes" });
  // Newest first: the move, the save with the image, the first save. The save that conflicted left
  // no entry.
  expect(history.map(({ message }) => message)).toEqual([
    "Move notes and subpages to a/notes",
    "Update notes",
    "Update notes",
  ]);
  await ask("wiki.remove", "removeWiki", { path: "a", baseRevision: await revision() });
  // `history[0]` is the move, at which the page already stood at `a/notes`. Removing `a` took this
  // subpage along.
  const restored = { path: "a/notes", revision: history[0]!.sha, baseRevision: await revision() };
  await ask("wiki.restore", "restoreWiki", restored);
  expect(await ask("wiki.read", "readWiki", { path: "a/notes" })).toMatchObject({ markdown });
});
