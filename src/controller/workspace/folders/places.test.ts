/*
 * Checks where a thread works: in the project's own folder, in a copy, or nowhere yet. The sources
 * answer from fixed values, and the actions passed to ThreadPlaces write their names into a shared
 * list. The tests compare that list to see which actions ran, in which order, and that reading a
 * place runs none that would be recorded.
 */
import { expect, test } from "vitest";
import type { PlaceSources } from "./places.ts";
import { placeRoot, recordedPlace, ThreadPlaces } from "./places.ts";

const copy = { id: "copy", hostPath: "/data/copy/files" };
/**
 * The path is the grant of project "app", and cwd adds the thread's startDir "web" to it.
 */
const folder = { place: "directory", path: "/app", cwd: "/app/web", shellAccess: "network" };

/** Three threads: in the folder, in a copy, and one without a copy. */
function places(steps: string[] = []) {
  const sources: PlaceSources = {
    thread: (id) => ({ projectId: "app", place: id === "folder" ? "directory" : "sandbox", startDir: "web" }),
    grantPath: (id) => `/${id}`,
    preparedWorkspace: (id) => (id === "copy" ? copy : null),
    // Gives "network" only when the root is the grant path of the same id, as "/app" is for "app".
    // Other arguments would give "workspace" and fail the comparison with the folder above.
    shellAccess: (id, root) => (`/${id}` === root ? "network" : "workspace"),
  };
  // Records the name at the moment of the call, not when the promise settles.
  const step = <Result>(name: string, result: Result) => {
    steps.push(name);
    return Promise.resolve(result);
  };
  const threadPlaces = new ThreadPlaces(sources, {
    assertGrant: (id) => step("grant", { hostPath: `/${id}` }),
    prepareWorkspace: (id) => step("prepare", { id, hostPath: `/data/${id}/files` }),
    runImage: () => step("image", null),
    sandbox: { ensure: ({ id }) => step("sandbox", { container: `tarn-${id}`, endpoint: "unix:///docker" }) },
  });
  return { sources, threadPlaces };
}

test("the place on record is read without a check", () => {
  const { sources, threadPlaces } = places();
  expect(recordedPlace(sources, "folder")).toEqual(folder);
  expect(placeRoot(recordedPlace(sources, "copy")!)).toBe(copy.hostPath);
  // The thread "new" has no copy prepared, so its root is null.
  expect(["folder", "copy", "new"].map((id) => threadPlaces.root(id))).toEqual(["/app", copy.hostPath, null]);
});

test("work begins in a checked folder, or in a copy that is made when it is missing", async () => {
  const steps: string[] = [];
  const { threadPlaces } = places(steps);
  expect(await threadPlaces.current("folder")).toEqual(folder);
  expect(await threadPlaces.directory("copy")).toBeNull();
  expect(await threadPlaces.current("new")).toBeNull();
  expect(await threadPlaces.ensure("copy")).toEqual({ place: "sandbox", workspace: copy });
  // Only the thread in the folder had its grant checked. Asking for "new" made no copy, and
  // ensure() returned the existing one for "copy" without preparing it again.
  expect(steps).toEqual(["grant"]);
  expect(await threadPlaces.ensure("new")).toMatchObject({ workspace: { hostPath: "/data/new/files" } });
  // The list keeps growing through the test, so "prepare" ran once, for the missing copy.
  expect(steps).toEqual(["grant", "prepare"]);
});

test("an engine works in the folder at once, in a copy in its container", async () => {
  const steps: string[] = [];
  const { sources, threadPlaces } = places(steps);
  const hooks = { beforeSandbox: () => steps.push("before"), afterImage: () => steps.push("after") };
  expect(await threadPlaces.target(recordedPlace(sources, "folder")!, hooks)).toEqual({ target: folder });
  // A recorded folder becomes a target without a grant check, an image or a hook.
  expect(steps).toEqual([]);
  expect(await threadPlaces.target(recordedPlace(sources, "copy")!, hooks)).toEqual({
    target: { place: "sandbox", container: "tarn-copy" },
    endpoint: "unix:///docker",
  });
  // The first hook runs before the image is fetched, the second between the image and the
  // container.
  expect(steps).toEqual(["before", "image", "after", "sandbox"]);
});
