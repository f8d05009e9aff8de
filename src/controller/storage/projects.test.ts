/*
 * Exercises project records against a real database and real folders, because what counts as the
 * same project depends on inode numbers, device numbers and paths that a mock would not reproduce.
 * Each test builds its own fixture, whose helpers create a folder, look at it and hand what they
 * found to the store. The tests then rename, delete or replace folders between calls, or edit rows
 * directly, to reach states that the store's own methods don't produce. Within a test the order of
 * steps matters, since grants, revisions and the default carry over from one step to the next.
 */
import { lstat, mkdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { sourceRoot } from "../workspace/git/git.ts";
import type { Project } from "./projects.ts";
import { PROJECT_REMOVED, ProjectRefused, Projects } from "./projects.ts";
import { Settings } from "./settings.ts";

/**
 * Spelled out in full instead of built from the shared constant, so a change to that wording shows
 * up here as a failure.
 */
const MOVED =
  "This folder was moved from an existing project. Use Locate folder in Settings → Projects to reconnect it with its threads.";

async function fixture() {
  const database = await temporaryDatabase();
  const projects = new Projects(database);
  const home = await temporaryFolder();
  // The recursive mkdir leaves an existing folder alone, so one helper serves for a first opening,
  // for a reopening and for putting a new folder where another one stood.
  const look = async (path: string) => {
    await mkdir(join(home, path), { recursive: true });
    const folder = { ...(await sourceRoot(join(home, path))), remoteHost: null };
    // Device and inode numbers can exceed what a JavaScript number holds exactly, and grants store
    // them as decimal strings, so they are read as bigints.
    return [folder, await lstat(folder.root, { bigint: true })] as const;
  };
  const open = async (path: string, choices = {}): Promise<Project> => projects.upsert(...(await look(path)), choices);
  return { database, projects, home, look, open };
}

test("a folder opened again is the same project, and its grant tells when the folder is another one", async () => {
  const { projects, home, open } = await fixture();
  const first = await open("app", { includeUntracked: false });
  expect(first).toMatchObject({ name: "app", slug: "app", isDefault: true, removedAt: null, repoDirs: null });
  expect(first.grant).toMatchObject({ kind: "folder", revision: 1, includeUntracked: false });
  // Reopening writes the grant again with a new time, but path, device and inode match, so the
  // revision stays 1. With no choice passed, includeUntracked keeps its false.
  expect(await open("app")).toEqual({ ...first, grant: { ...first.grant, grantedAt: expect.any(String) } });

  // The renamed folder keeps its inode, so the one created next at "app" must have another. It
  // matches the project by path alone, which raises the revision from 1 to 2.
  await rename(join(home, "app"), join(home, "old"));
  const replaced = await open("app", { includeUntracked: true });
  expect(replaced).toMatchObject({ id: first.id, grant: { revision: 2, includeUntracked: true } });
  expect(projects.findByPath(join(home, "app"))?.id).toBe(first.id);
  const old = join(home, "old");
  // The grant now carries the new folder's inode, so the old folder no longer leads to any
  // project.
  expect(projects.findByIdentity(await lstat(old, { bigint: true }), old)).toBeNull();
});

test("a moved folder belongs to its project: located when that is shown, brought back when it was removed", async () => {
  const { projects, home, open } = await fixture();
  // Opened first to become the default. Otherwise "app" would be the default and its removal below
  // would be refused.
  await open("other");
  const app = await open("app");
  await rename(join(home, "app"), join(home, "moved"));
  await expect(open("moved")).rejects.toThrow(new ProjectRefused(MOVED));

  projects.remove(app.id);
  // Removing twice is allowed: the second call returns early and keeps the first removal time.
  projects.remove(app.id);
  expect(() => projects.setDefault(app.id)).toThrow(PROJECT_REMOVED);
  expect(await open("moved")).toMatchObject({
    id: app.id,
    removedAt: null,
    name: "app",
    grant: { revision: 2, hostPath: join(home, "moved") },
  });
});

test("a folder belongs to the project that it was opened as, also where another one's folder stood before", async () => {
  const { projects, home, open } = await fixture();
  const [app, next] = [await open("app"), await open("app-new")];
  await rm(join(home, "app"), { recursive: true });
  await rename(join(home, "app-new"), join(home, "app"));
  // The inode points to "app-new" and the path to "app". Both are shown, so the inode decides, and
  // its project was granted at another path, hence the refusal.
  await expect(open("app")).rejects.toThrow(new ProjectRefused(MOVED));

  projects.setDefault(app.id);
  projects.remove(next.id);
  // The inode still leads to the removed project first, but a shown owner goes before a removed
  // one. From here on both grants hold the same inode.
  expect(await open("app")).toMatchObject({ id: app.id });
  projects.setDefault((await open("other")).id);
  projects.remove(app.id);
  await rename(join(home, "app"), join(home, "app-new"));
  // Both projects are removed and share the inode, so the later grant wins, which is that of
  // "app".
  expect(await open("app-new")).toMatchObject({ id: app.id, removedAt: null });
  // Each grant needs a path of its own, so the two swapped places when "app" took over "app-new".
  expect(projects.get(next.id)).toMatchObject({
    grant: { hostPath: join(home, "app") },
    removedAt: expect.any(String),
  });
});

test("a folder is known again on a disk that was attached under another name, and no copy on another disk is", async () => {
  const { database, projects, home, open } = await fixture();
  const app = await open("disk/app");
  // Stands in for a disk that got another device number; the inode stays as it was.
  database.sqlite.exec("UPDATE folder_grants SET device = '1'");
  const identity = await lstat(join(home, "disk/app"), { bigint: true });
  // The last path segment agrees, but the granted path still exists, so this must be another
  // folder with the same inode number.
  expect(projects.findByIdentity(identity, join(home, "copy/app"))).toBeNull();
  await rename(join(home, "disk"), join(home, "disk 1"));
  expect(projects.findByIdentity(identity, join(home, "disk 1/app"))?.id).toBe(app.id);
  // A folder born after the grant can't be the granted one, even if its inode number is the same.
  const later = { ...identity, birthtimeMs: BigInt(Date.now() + 1000) };
  expect(projects.findByIdentity(later, join(home, "disk 1/app"))).toBeNull();
});

test("an old project takes over the folder of one that was removed or has no threads", async () => {
  const { database, projects, home, look, open } = await fixture();
  const [old, again] = [await open("old/app"), await open("app")];
  const reconnect = async () => projects.reconnect(old.id, ...(await look("app")), null);
  database.sqlite
    .prepare("INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', ?, '', '', '')")
    .run(again.id);
  await expect(reconnect()).rejects.toThrow("another project. Remove “app” first, or choose a different folder.");

  database.sqlite.exec("DELETE FROM threads");
  // Without threads, the other project is hidden and receives the path "old/app" in exchange.
  expect(await reconnect()).toMatchObject({ id: old.id, grant: { hostPath: join(home, "app") } });
  expect(projects.get(again.id).removedAt).not.toBeNull();
  expect(await open("app")).toMatchObject({ id: old.id });
  // No grant holds this folder's inode any more, so the exchanged path alone leads to the hidden
  // project and brings it back.
  expect(await open("old/app")).toMatchObject({ id: again.id, removedAt: null });
});

test("a checkout's grant says whether its origin names a host", async () => {
  const { projects, home, look } = await fixture();
  await createRepository(join(home, "app"), {});
  const [folder, identity] = await look("app");
  expect(projects.upsert(folder, identity).grant).toMatchObject({ kind: "git", remoteHost: null });
  const cloned = { ...folder, remoteHost: "github.com" };
  // Kind and host are refreshed, but the revision counts only changes of path, device or inode.
  expect(projects.upsert(cloned, identity).grant).toMatchObject({ kind: "git-remote", revision: 1 });
});

test("the default is the chosen project, else the oldest one shown", async () => {
  const { database, projects, open } = await fixture();
  // Opened within one millisecond.
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  // All four share one creation time, so only the rowid can put them in order.
  const [a, b, c, d] = [await open("a"), await open("b"), await open("c"), await open("d")];
  vi.useRealTimers();
  const names = () => projects.list().map(({ name, isDefault }) => (isDefault ? `${name}!` : name));
  expect(names()).toEqual(["a!", "b", "c", "d"]);

  projects.setDefault(c.id);
  projects.remove(a.id);
  // The default leads, the other shown ones follow by age, and removed ones come last.
  expect(names()).toEqual(["c!", "b", "d", "a"]);
  expect(() => projects.remove(c.id)).toThrow("This is the default project.");
  expect(projects.get(c.id).removedAt).toBeNull();

  database.sqlite.prepare("UPDATE projects SET internal_kind = 'tarn' WHERE id = ?").run(c.id);
  // The setting still names "c", but internal projects are neither listed nor eligible, so the
  // oldest shown one steps in.
  expect(names()).toEqual(["b!", "d", "a"]);
  database.sqlite.prepare("UPDATE projects SET removed_at = '' WHERE id IN (?, ?)").run(b.id, d.id);
  expect(projects.defaultId()).toBeNull();
  // A window can write any setting.
  new Settings(database).set("default-project", "b");
  // A bare string fails the schema and counts as no choice; it must not throw, since every project
  // query asks for the default.
  expect(projects.defaultId()).toBeNull();
});

test("a project reconnects to a free folder, and takes what repositories that holds unless a template named them", async () => {
  const { projects, look, open } = await fixture();
  const other = await open("other");
  const app = await open("app");
  // Unlike opening, reconnecting raises the revision even when the folder is the same.
  const again = projects.reconnect(app.id, ...(await look("app")), [".", "web"]);
  expect(again).toMatchObject({ grant: { revision: 2 }, repoDirs: [".", "web"] });
  // An empty list is stored as null, so both mean that no other repositories are there.
  expect(projects.reconnect(app.id, ...(await look("copy")), []).repoDirs).toBeNull();

  // The source defaults to "template", which keeps the later detected "x" from replacing this
  // list.
  projects.setRepoDirs(app.id, ["api", "web"]);
  expect(projects.reconnect(app.id, ...(await look("app")), ["x"])).toMatchObject({
    grant: { revision: 4 },
    repoDirs: ["api", "web"],
  });
  projects.setDefault(app.id);
  projects.remove(other.id);
  await expect(look("free").then((found) => projects.reconnect(other.id, ...found, null))).rejects.toThrow(
    PROJECT_REMOVED,
  );
});

test("a list of repositories from before its source was kept came from a template", async () => {
  const { database, projects, open } = await fixture();
  const { id } = await open("app");
  expect(projects.repoDirsSource(id)).toBe("detected");
  // Written past the store, so no source is recorded and the non-empty list itself has to tell.
  database.sqlite.exec(`UPDATE projects SET repo_dirs_json = '["api"]'`);
  expect(projects.repoDirsSource(id)).toBe("template");
});

test("names are for the person, slugs stay unique", async () => {
  const { database, projects, open } = await fixture();
  const [app, second, signs] = [await open("app"), await open("deep/app"), await open("!!!")];
  expect([app.slug, second.slug, signs.slug]).toEqual(["app", "app-2", "folder"]);
  expect(projects.rename(app.id, `  ${"n".repeat(120)} `)).toMatchObject({ name: "n".repeat(120), slug: "app" });
  for (const name of ["", "  ", "n".repeat(121)])
    expect(() => projects.rename(app.id, name)).toThrow("Enter a name of 1 to 120 characters.");
  // The update touches no row; it is the read after it that throws.
  expect(() => projects.rename("none", "Name")).toThrow("Project not found.");
  const root = await lstat("/", { bigint: true });
  // The root has an empty base name, so the fallback name applies.
  expect(projects.upsert({ root: "/", source: "folder", remoteHost: null }, root).name).toBe("Folder");

  const insert = database.sqlite.prepare("INSERT INTO projects (id, name, slug, created_at) VALUES (?1, '', ?1, '')");
  // With "app" and "app-2" taken above, this uses up the slugs through "app-199". These rows have
  // no grant, so reading them as projects would throw.
  for (let number = 3; number < 200; number++) insert.run(`app-${number}`);
  expect(() => projects.uniqueSlug("App")).toThrow(
    "There are already too many projects named App. Rename one, then try again.",
  );
});

test("usage counts the person's threads, and the live runs of all", async () => {
  const { database, projects, open } = await fixture();
  const { id } = await open("app");
  expect(projects.usage(id)).toEqual({ threadCount: 0, lastUsedAt: null, liveRunCount: 0 });
  const addThread = database.sqlite.prepare(
    "INSERT INTO threads (id, project_id, title, created_at, updated_at, agent_slug) VALUES (?, ?, '', '', ?, ?)",
  );
  addThread.run("old", id, "2026-01-01", null);
  addThread.run("new", id, "2026-01-02", null);
  addThread.run("bot", id, "2026-01-03", "critic");
  const addRun = database.sqlite.prepare(
    `INSERT INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at)
     VALUES (?1 || ?2, ?1, '', '{}', ?2, '', '')`,
  );
  // Six runs, of which the queued and running ones of both threads are live: 2 × 2 = 4. The
  // agent's thread counts here, but not in threadCount or lastUsedAt.
  for (const status of ["queued", "running", "done"]) for (const thread of ["new", "bot"]) addRun.run(thread, status);
  expect(projects.usage(id)).toEqual({ threadCount: 2, lastUsedAt: "2026-01-02", liveRunCount: 4 });
});

test("a grant holds for the folder that was chosen and no other", async () => {
  const { database, projects, home, look, open } = await fixture();
  const { id, grant } = await open("a/app");
  const state = async () => (await projects.folderState(projects.grant(id))).state;
  const held = () => projects.assertGrant(id);
  expect([await state(), await held()]).toEqual(["available", grant]);

  await rename(join(home, "a/app"), join(home, "moved"));
  expect(await state()).toBe("missing");
  const missing = await held().catch((error) => error);
  expect(missing).toMatchObject({ code: "ENOENT" });
  expect(sentenceOf(missing, "")).toContain("This folder is no longer on this Mac.");
  // The link leads to the very folder that was granted, and is still refused.
  await symlink("../moved", join(home, "a/app"));
  expect(await state()).toBe("replaced");
  await expect(held()).rejects.toThrow("Choose an ordinary folder without symbolic-link parents.");
  await rm(join(home, "a/app"));
  await look("a/app");
  // The granted folder lives on as "moved" and holds its inode, so the new one is sure to differ.
  expect(await state()).toBe("replaced");
  await expect(held()).rejects.toThrow("The granted source folder was replaced.");
  await rm(join(home, "a"), { recursive: true });
  // A file in the parent's place makes the lookup fail in another way than an absent entry, yet it
  // also counts as missing.
  await writeFile(join(home, "a"), "");
  expect(await state()).toBe("missing");
  expect(await projects.folderState({ ...grant, hostPath: join(home, "n".repeat(300)) })).toEqual({
    state: "unreadable",
    message: "This folder can’t be read right now (ENAMETOOLONG).",
  });

  // As a restored backup has it.
  database.sqlite.exec("UPDATE folder_grants SET device = 'restore-reconnect-required', inode = device");
  // The path given here exists, so the state comes from the marker in the device column and not
  // from a failed lookup.
  expect(await projects.folderState({ ...projects.grant(id), hostPath: home })).toMatchObject({
    state: "restored",
    message: expect.stringContaining("came back from a backup"),
  });
  // Reconnecting overwrites the marker with a real device and inode, which makes the grant usable
  // again.
  projects.reconnect(id, ...(await look("b")), null);
  expect(await state()).toBe("available");
});
