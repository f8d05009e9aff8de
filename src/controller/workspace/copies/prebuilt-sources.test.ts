/*
 * Runs PrebuiltSources against a real Git repository in a temporary folder, with createCheckpoint
 * wrapped in a mock as the snapshot function. The tests change the repository, call prepare, and
 * then check two things: which object comes back, compared by identity, and which generation
 * folders are left on disk. Identity matters because an unchanged project has to give back the
 * very source that was current before. Each test gets its own repository, root and project id from
 * the fixture, so they share no state.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { createCheckpoint } from "./checkpoint.ts";
import type { TakeSnapshot } from "./prebuilt-sources.ts";
import { PrebuiltSources } from "./prebuilt-sources.ts";

async function prebuilt(files: Record<string, string>) {
  const folder = await temporaryFolder();
  const source = await createRepository(join(folder, "source"), files);
  const root = join(folder, "data/prebuilt-sources");
  // Makes the parent alone. The root appears with the first preparation, and the removal test
  // relies on its absence before that.
  await mkdir(dirname(root));
  const projectId = randomUUID();
  const takeSnapshot = vi.fn<TakeSnapshot>((filesPath, base) =>
    createCheckpoint(source, filesPath, undefined, {
      includeUntracked: true,
      preferCommit: true,
      base,
      unlessSame: true,
    }),
  );
  return {
    source,
    root,
    projectId,
    takeSnapshot,
    sources: new PrebuiltSources(root),
    // The record lies beside the generation folders, so it is filtered out. The names are random,
    // hence the sort here and in the expected lists.
    generations: async () => (await readdir(join(root, projectId))).filter((name) => name !== "current.json").sort(),
    commit(content: string) {
      // An empty commit moves the head and leaves the files alone, which is enough for a new
      // generation.
      runGit(source, "commit", "--quiet", "--allow-empty", `--message=${content}`);
    },
  };
}

test("a source is prepared once for each state of the project", async () => {
  const { source, projectId, takeSnapshot, sources, generations } = await prebuilt({ a: "1", "app/.env": "A=1" });
  await symlink("a", join(source, "link"));
  runGit(source, "add", "link");
  runGit(source, "commit", "--quiet", "--message=Link");
  // With no record on disk the source is null, and that null is remembered until a preparation
  // replaces it.
  expect(await sources.use(projectId, async (current) => current)).toBeNull();

  // Both calls are made before the first can finish, so the second finds the first's promise and
  // no second snapshot is taken.
  const [first, shared] = await Promise.all([1, 2].map(() => sources.prepare(projectId, takeSnapshot)));
  expect(shared).toBe(first);
  expect(takeSnapshot).toHaveBeenCalledOnce();
  expect((await readdir(first!.filesPath)).sort()).toEqual(["a", "app", "link"]);
  expect(await sources.use(projectId, async (current) => current)).toBe(first);

  // Uncommitted work belongs to the copies of threads alone.
  await writeFile(join(source, "a"), "2");
  expect(await sources.prepare(projectId, takeSnapshot)).toBe(first);
  expect(takeSnapshot.mock.lastCall![1]).toBe(first);
  // Nothing was copied to find that out.
  expect(await takeSnapshot.mock.results.at(-1)!.value).toBe(first!.checkpoint);
  // The folder made for the second attempt was removed again when prepare returned its base.
  expect(await generations()).toHaveLength(1);

  runGit(source, "commit", "--quiet", "--all", "--message=Two");
  const second = await sources.prepare(projectId, takeSnapshot);
  expect(second.digest).not.toBe(first!.digest);
  expect(await readFile(join(second.filesPath, "a"), "utf8")).toBe("2");
});

test("a source stays while it is in use, and for one more preparation", async () => {
  const { root, projectId, takeSnapshot, sources, generations, commit } = await prebuilt({ a: "1" });
  const prepare = async () => {
    commit("Next");
    const { filesPath } = await sources.prepare(projectId, takeSnapshot);
    return dirname(filesPath).split("/").at(-1)!;
  };
  const first = await prepare();
  // The first generation is held by this use while two more are made. The third preparation would
  // otherwise remove it, since the second is current by then.
  const { second, third } = await sources.use(projectId, async () => {
    const made = { second: await prepare(), third: await prepare() };
    expect(await generations()).toEqual([first, made.second, made.third].sort());
    return made;
  });
  // What a crash left.
  await mkdir(join(root, projectId, randomUUID(), "files"), { recursive: true });
  // Old folders go before the new one is made: the third is still current at that moment and
  // stays, while the first, the second and the stray folder go.
  const fourth = await prepare();
  expect(await generations()).toEqual([third, fourth].sort());
  expect(second).not.toBe(third);

  // A new instance remembers nothing, so its source has to come from the record on disk.
  const reopened = new PrebuiltSources(root);
  const current = await reopened.use(projectId, async (source) => source);
  expect(current!.filesPath).toBe(join(root, projectId, fourth, "files"));
  expect(current!.checkpoint.files).toHaveProperty("a");
});

test("a preparation that fails leaves the source as it was", async () => {
  const { projectId, takeSnapshot, sources, generations } = await prebuilt({ a: "1" });
  const first = await sources.prepare(projectId, takeSnapshot);
  const failing = sources.prepare(projectId, () => Promise.reject(new Error("Closed.")));
  await expect(failing).rejects.toThrow("Closed.");
  expect(await generations()).toHaveLength(1);
  expect(await sources.prepare(projectId, takeSnapshot)).toBe(first);
});

test("the source of a removed project goes, unless a copy is being made from it", async () => {
  const { root, projectId, takeSnapshot, sources } = await prebuilt({ a: "1" });
  const left = async (isNeeded: boolean) => {
    await sources.removeOthers(() => isNeeded);
    return readdir(root);
  };
  // A missing root is no error for removeOthers; the ENOENT comes from the listing after it.
  expect(await left(false).catch(({ code }) => code)).toBe("ENOENT");
  await sources.prepare(projectId, takeSnapshot);
  expect(await left(true)).toEqual([projectId]);
  // Nobody needs the project here, yet its folder stays because the surrounding use still holds
  // the source.
  expect(await sources.use(projectId, () => left(false))).toEqual([projectId]);
  expect(await left(false)).toEqual([]);

  // Its folder is opened again.
  const { filesPath } = await sources.prepare(projectId, takeSnapshot);
  expect(await readFile(join(filesPath, "a"), "utf8")).toBe("1");
});
