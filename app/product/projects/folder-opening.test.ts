/*
 * Tests the steps from choosing a folder to opening it as a project: choose or take a folder, have
 * it inspected, let the person set name and untracked files, then open or reconnect it. The folder
 * service is mocked and the rest is read from the returned refs. Several tests settle or reject a
 * single step, to see that a failure keeps the selection and that a cancelled choice stays gone.
 */
import { expect, test, vi } from "vitest";
import { ref } from "vue";
import type { FolderPreflight, FolderSelection, LocalProject } from "#ipc/projects.ts";
import { createFolderOpening, type ReconnectedProject } from "./folder-opening.ts";

const selection: FolderSelection = { selectionId: "s", path: "/code/shop", name: "shop" };
const project = { id: "p", name: "Shop" } as LocalProject;

/**
 * Describes a folder with one repository. The count of untracked files decides whether there is a
 * choice to ask for, and the reopeningProject key is left out altogether when none is given.
 */
function preflight(untrackedCount: number, reopeningProject?: ReconnectedProject): FolderPreflight {
  const repos = [{ untrackedCount }] as FolderPreflight["layout"]["repos"];
  return {
    ...selection,
    layout: { kind: "single", repos },
    envFiles: [],
    envFilesTruncated: false,
    projectId: null,
    ...(reopeningProject && { reopeningProject }),
  };
}

/**
 * includeByDefault starts as false and is handed back, so a test can see whether opening a folder
 * changed it.
 */
function open({
  found = preflight(0),
  reconnected,
}: {
  found?: FolderPreflight;
  reconnected?: ReconnectedProject;
} = {}) {
  const folders = {
    choose: vi.fn(async (): Promise<FolderSelection | null> => selection),
    inspect: vi.fn(async () => found),
    open: vi.fn(async () => project),
    reconnect: vi.fn(async () => project),
  };
  const onOpened = vi.fn();
  const includeByDefault = ref(false);
  return {
    folders,
    onOpened,
    includeByDefault,
    ...createFolderOpening({ folders, includeByDefault, reconnected: () => reconnected, onOpened }),
  };
}

// With 2 untracked files the default of false goes through. With none there is nothing to ask, so
// true is sent. A folder that was a project before keeps its old name and its old choice.
test.each([
  ["one with untracked files, as the person chose last", 2, undefined, { name: "shop", includeUntracked: false }],
  ["one without a choice to make", 0, undefined, { name: "shop", includeUntracked: true }],
  [
    "one that is a project already, as it is",
    0,
    { id: "old", name: "Old shop", includeUntracked: true },
    { name: "Old shop", includeUntracked: true },
  ],
])("opens a folder: %s", async (_, untracked, reopened, choices) => {
  const opening = open({ found: preflight(untracked, reopened) });
  await opening.choose();
  await opening.open();
  expect(opening.folders.open).toHaveBeenCalledExactlyOnceWith(selection, choices);
  expect(opening.onOpened).toHaveBeenCalledExactlyOnceWith(project);
  // The default is still false in all three cases, also where true was sent: a value that the
  // person did not choose is not remembered.
  expect([opening.selection.value, opening.includeByDefault.value]).toEqual([null, false]);
});

// take gets only the id of a selection and learns the path and name from the inspection. If that
// fails, there is no selection to show, only the error.
test("a folder that was chosen outside of the window is reviewed like any other", async () => {
  const opening = open({ found: preflight(2) });
  await opening.take("s");
  expect([opening.selection.value, opening.asksForUntracked.value]).toEqual([selection, true]);
  opening.cancel();
  opening.folders.inspect.mockRejectedValueOnce(new Error("That folder choice expired."));
  await opening.take("old");
  expect([opening.selection.value, opening.error.value]).toEqual([null, "That folder choice expired."]);
});

test("what the person writes and ticks counts, and is the next default", async () => {
  const opening = open({ found: preflight(2) });
  await opening.choose();
  // A name of blanks alone stops open before it reaches the service; the selection stays, so the
  // second open below works on the same folder.
  opening.name.value = " ";
  await opening.open();
  expect(opening.folders.open).not.toHaveBeenCalled();
  opening.name.value = " My shop ";
  opening.includeUntracked.value = true;
  await opening.open();
  expect(opening.folders.open).toHaveBeenCalledWith(selection, { name: "My shop", includeUntracked: true });
  // Here the person had a choice to make and ticked it, so it becomes the default for the next
  // folder.
  expect(opening.includeByDefault.value).toBe(true);
});

// Two projects compete here: the one being reconnected and the one that the folder belonged to.
// The first wins, with "Shop" and true over "Other" and false, and the folder goes to reconnect
// under the id p.
test("a project's history moves to another folder, and keeps its own name and choice", async () => {
  const reconnected = { id: "p", name: "Shop", includeUntracked: true };
  const opening = open({ reconnected, found: preflight(1, { id: "x", name: "Other", includeUntracked: false }) });
  await opening.choose();
  expect([opening.name.value, opening.includeUntracked.value]).toEqual(["Shop", true]);
  await opening.open();
  expect(opening.folders.reconnect).toHaveBeenCalledWith("p", selection);
});

test("a refusal is told and leaves the folder for another try; what was given up does not come back", async () => {
  const opening = open();
  // A null selection means that nothing was chosen, so there is nothing to inspect.
  opening.folders.choose.mockResolvedValueOnce(null);
  await opening.choose();
  expect(opening.folders.inspect).not.toHaveBeenCalled();

  // This inspection is held open so that the cancel falls between the choice and its result.
  const late = Promise.withResolvers<FolderPreflight>();
  opening.folders.inspect.mockReturnValueOnce(late.promise);
  const first = opening.choose();
  // The selection is set while the inspection still runs, which is what makes cancelling at this
  // point possible.
  await expect.poll(() => opening.selection.value).toBe(selection);
  opening.cancel();
  late.resolve(preflight(5));
  // Waiting for the first call makes sure that its late result had the chance to be written; the
  // preflight must be null even so.
  await first;
  expect(opening.preflight.value).toBeNull();

  await opening.choose();
  opening.folders.open.mockRejectedValueOnce(new Error("That folder is the home folder."));
  await opening.open();
  expect([opening.error.value, opening.selection.value]).toEqual(["That folder is the home folder.", selection]);
  // Opens again without choosing again: the refusal left the selection in place, and onOpened runs
  // only for the try that worked.
  await opening.open();
  expect(opening.onOpened).toHaveBeenCalledOnce();
});
