/*
 * Takes one edit from `begin` to a save on a page that was moved meanwhile, against a fake host.
 * The first save conflicts and the old path reads as null, so the history has to tell the new
 * path. `keepMine` then merges both texts there, saves and follows.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { effectScope, ref } from "vue";
import type { WikiRead } from "#ipc/wiki.ts";
import type { WikiHost } from "../../shell/services/wiki/wiki-host.ts";
import type { WikiSpaces } from "../spaces/wiki-spaces.ts";
import { usePageEditing } from "./page-editing.ts";

// `begin` calls `hold`, which would ask `navigator.locks` for a lock, and `end` calls `forget`.
// Neither has to do anything here.
vi.mock("./drafts.ts", () => ({ wikiDrafts: { hold() {}, keep() {}, forget() {} } }));

test("what was written on a page that somebody moved meanwhile is saved where that is now", async () => {
  const read = (markdown: string, revision: string) => ({ markdown, revision }) as WikiRead;
  const gone = { status: "conflict", expectedRevision: "1", currentRevision: "2", currentMarkdown: null } as const;
  const save = vi.fn().mockResolvedValueOnce(gone).mockResolvedValue({ status: "saved", revision: "3" });
  const host = {
    save,
    // Null for "plan" makes the editing ask the history where the page went. The text at the new
    // path differs from the original in line three alone.
    read: async (_scope: object, path: string) =>
      path === "team/plan" ? read("One\nTwo\nThree, theirs\n", "2") : null,
    history: async () => [{ message: "Move plan and subpages to team/plan" }],
  } as unknown as WikiHost;
  const spaces = { states: new Map() } as unknown as WikiSpaces;
  const follow = vi.fn();
  // `usePageEditing` registers `onScopeDispose`, which needs an active scope. Stopping it aborts
  // the signal given to `hold`.
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const editing = scope.run(() =>
    usePageEditing({
      host,
      spaces,
      scope: { kind: "org" } as never,
      path: "plan",
      page: ref(read("One\nTwo\nThree\n", "1")),
      // Mine changes line one and theirs line three, so the merge keeps both without a clash.
      written: () => "One, mine\nTwo\nThree\n",
      changed: async () => {},
      follow,
    }),
  )!;
  editing.begin();
  await editing.save();
  expect(editing.conflict.value?.movedTo).toBe("team/plan");
  await editing.keepMine();
  expect(save).toHaveBeenLastCalledWith(
    expect.objectContaining({ path: "team/plan", markdown: "One, mine\nTwo\nThree, theirs\n", operation: "update" }),
  );
  expect(follow).toHaveBeenCalledExactlyOnceWith("team/plan");
  expect(editing.isEditing.value).toBe(false);
});
