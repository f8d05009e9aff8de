/*
 * Runs the project operations against real folders on disk and the storage that temporaryThreads
 * opens. openProjects joins a ProjectsFacade to its own Admission, SourceClaims, ProjectFolders
 * and Listeners, and gives back the mocks that record announcements and log entries. The tests
 * share no state, since each opens its own set and makes its own folders. Storage starts with the
 * default project, so a list of length one means that nothing was added. Within a test the order
 * counts: a folder is granted before runs start in it, and runs must end before it can be
 * reconnected or removed.
 */
import { lstat, mkdir, rename, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { folderPreflightRawSchema } from "#ipc/projects.ts";
import type { Log } from "#lib/log.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { temporaryThreads } from "#test/threads.ts";
import { ProjectRefused } from "../storage/projects.ts";
import type { ProjectTemplates } from "../templates/project-templates.ts";
import type { PreparedWorkspace } from "../workspace/files/files.ts";
import { Admission } from "./admission.ts";
import { Listeners } from "./listeners.ts";
import { ProjectFolders } from "./project-folders.ts";
import { ProjectsFacade } from "./projects.ts";
import { SourceClaims } from "./source-claims.ts";

const IN_APP_STORAGE = "Choose a folder separate from Tarnwick app storage.";
/**
 * A whole error for rejects.toEqual, which compares the complete message. A string given to
 * toThrow need only occur somewhere in it.
 */
const CHANGED = new ProjectRefused("The selected folder changed. Choose and review it again.");

/**
 * The default for tests that use no template: makeFolder rejects, so a test that reached it
 * unawares would fail.
 */
const noTemplates: ProjectTemplates = {
  list: () => [],
  makeFolder: () => Promise.reject(new Error("There is no template.")),
};

/** The operations on projects, with one project that is there already and the default. */
async function openProjects({ templates = noTemplates, copy }: { templates?: ProjectTemplates; copy?: string } = {}) {
  const { database, project: defaultProject, projects, set, start, threads } = await temporaryThreads();
  const log = vi.fn<Log>();
  // The database comes from temporaryThreads, so closing it is left out of this admission.
  const admission = new Admission({ closeDatabase() {}, log });
  const listeners = new Listeners(log);
  const granted = vi.fn();
  // Goes through the Listeners object that ProjectFolders announces to. notifyChanged and
  // notifyRemoved below are handed straight to the facade instead.
  listeners.onProjectGranted(granted);
  // The folders and the facade must share one SourceClaims, or they would not wait for each other.
  // It is returned as well, so that a test can hold a folder itself.
  const claims = new SourceClaims(projects);
  const folders = new ProjectFolders({ database, projects, claims, listeners });
  const notifyChanged = vi.fn();
  const notifyRemoved = vi.fn();
  // With a copy, prepared gives that path for whichever thread is asked about. Without one it
  // gives null, and projectCommands turns to the granted folder.
  const facade = new ProjectsFacade({
    admission,
    log,
    projects,
    threads,
    files: { prepared: () => (copy ? ({ hostPath: copy } as PreparedWorkspace) : null) },
    claims,
    folders,
    templates,
    listeners: { notifyChanged, notifyRemoved },
  });
  return {
    claims,
    database,
    defaultProject,
    facade,
    folders,
    granted,
    listeners,
    log,
    notifyChanged,
    notifyRemoved,
    projects,
    set,
    start,
  };
}

/**
 * Takes the identity from a preflight, as reconnectProject expects the one that was reviewed. The
 * exclamation mark is for the type only and checks nothing at run time.
 */
async function identityOf(facade: ProjectsFacade, folder: string) {
  return (await facade.inspectFolder(folder)).identity!;
}

test("a folder stays one project, however often and by whichever path it is chosen", async () => {
  const { facade, granted, listeners, log, projects } = await openProjects();
  const folder = join(await temporaryFolder(), "shop");
  // web is made before api, yet repoDirs is expected as api, web, so the order does not follow
  // creation.
  await createRepository(join(folder, "web"), { "index.html": "" });
  await createRepository(join(folder, "api"), { "main.ts": "" });
  const link = join(await temporaryFolder(), "link");
  // The link has another name and parent than the folder. The name "shop" and the hostPath
  // expected below therefore show that the link was resolved before anything was stored.
  await symlink(folder, link);

  // A name of blanks is refused before a project is stored, so the list still holds the default
  // alone.
  await expect(facade.grantFolder(folder, { name: " " })).rejects.toThrow(ProjectRefused);
  expect(projects.list()).toHaveLength(1);
  const project = await facade.grantFolder(link, { includeUntracked: false });
  expect(project).toMatchObject({
    name: "shop",
    repoDirs: ["api", "web"],
    grant: { hostPath: folder, kind: "folder", revision: 1, includeUntracked: false },
  });
  // One call in all: the refused grant above announced nothing.
  expect(granted.mock.calls).toEqual([[project.id]]);

  // A listener that throws must not undo the grant or reject it. The failure goes to the log, and
  // the caller still gets the project.
  listeners.onProjectGranted(() => {
    throw new Error("Busy.");
  });
  // The second grant finds the same project and takes over the new choices. The revision stays 1
  // because the folder is the same one.
  expect(await facade.grantFolder(folder, { includeUntracked: true, name: "My shop" })).toMatchObject({
    id: project.id,
    name: "My shop",
    grant: { revision: 1, includeUntracked: true },
  });
  expect(log.mock.calls).toEqual([["Announcing a granted folder failed.", new Error("Busy.")]]);
});

test("the app's own data is no project, nor what lies in it or around it", async () => {
  const { database, facade, projects } = await openProjects();
  const inside = join(database.dataDir, "workspaces");
  await mkdir(inside);
  // Three positions are tried: the data folder itself, a folder in it, and its parent, whose copy
  // would contain the app's data.
  for (const folder of [database.dataDir, inside, join(database.dataDir, "..")]) {
    await expect(facade.grantFolder(folder)).rejects.toThrow(IN_APP_STORAGE);
    await expect(facade.inspectFolder(folder)).rejects.toThrow(IN_APP_STORAGE);
  }
  expect(projects.list()).toHaveLength(1);
});

test("a preflight tells what a copy would take, and whose folder it is", async () => {
  const { facade } = await openProjects();
  const folder = join(await temporaryFolder(), "shop");
  await createRepository(folder, { ".gitignore": ".env", "src/main.ts": "" });
  await createRepository(join(folder, "docs"), { "index.md": "" });
  await writeFile(join(folder, ".env"), "KEY=1");
  // 201 files are one more than the preflight lists. The count goes on to 201, while the list
  // stops at 200 and untrackedTruncated becomes true.
  for (let number = 0; number < 201; number++) await writeFile(join(folder, "docs", `${number}.md`), "");

  // Parsing with the IPC schema also shows that the result has the shape which that schema
  // accepts. The root repository counts neither the files of the nested docs repository nor the
  // ignored .env, whose five bytes appear under envFiles.
  const preflight = folderPreflightRawSchema.parse(await facade.inspectFolder(folder));
  expect(preflight).toMatchObject({
    root: folder,
    name: "shop",
    projectId: null,
    layout: {
      kind: "multi-context",
      repos: [
        { dir: "", name: "shop", branch: "main", trackedCount: 2, untrackedCount: 0, untrackedTruncated: false },
        { dir: "docs", trackedCount: 1, untrackedCount: 201, untrackedTruncated: true },
      ],
    },
    envFiles: [{ path: ".env", status: "ignored", size: 5 }],
  });
  expect(preflight.layout.repos[1]!.untracked).toHaveLength(200);

  const { id } = await facade.grantFolder(folder, { name: "My shop", includeUntracked: false });
  // Expected both before and after the removal: a removed project is still recognised by its
  // folder, with the name and choice it had.
  const known = { projectId: id, reopeningProject: { id, name: "My shop", includeUntracked: false } };
  expect(await facade.inspectFolder(folder)).toMatchObject(known);
  await facade.removeProject(id);
  expect(await facade.inspectFolder(folder)).toMatchObject(known);
});

test("a project is taken along to the folder that the person reviewed, and to no other", async () => {
  const { facade, granted, projects, set, start } = await openProjects();
  const home = await temporaryFolder();
  const [old, moved, other] = [join(home, "old"), join(home, "moved"), join(home, "other")];
  await createRepository(old, { "main.ts": "" });
  await mkdir(other);
  const project = await facade.grantFolder(old);
  const taken = await facade.grantFolder(other);
  // A rename keeps the inode, so the folder is recognised under its new path. A plain grant is
  // refused there, as it would make a second project of the same folder.
  await rename(old, moved);
  await expect(facade.grantFolder(moved)).rejects.toThrow("This folder was moved from an existing project.");

  const reviewed = await identityOf(facade, moved);
  const reconnect = (path: string, identity = reviewed) => facade.reconnectProject(project.id, path, identity);
  // The right path with another inode is refused, and so is the right identity with a path that no
  // longer exists. Path and identity must agree.
  await expect(reconnect(moved, { ...reviewed, inode: "1" })).rejects.toEqual(CHANGED);
  await expect(reconnect(old)).rejects.toEqual(CHANGED);
  start({ projectId: taken.id });
  // The identity is the true one of this folder, so the refusal comes from its owner and not from
  // a mismatch.
  await expect(reconnect(other, await identityOf(facade, other))).rejects.toThrow(
    "That folder already belongs to another project.",
  );
  // The same call succeeds below once this run is done, so the live run is all that stands in its
  // way.
  const { firstRun } = start({ projectId: project.id });
  await expect(reconnect(moved)).rejects.toThrow("Stop this project’s runs before reconnecting its folder.");
  set(firstRun, "done");

  // Forgets the announcements of the two grants above, so that only the reconnection is counted.
  granted.mockClear();
  expect(await reconnect(moved)).toMatchObject({ id: project.id, grant: { hostPath: moved, revision: 2 } });
  expect(granted.mock.calls).toEqual([[project.id]]);
  expect(await facade.assertProjectGrant(project.id)).toEqual({ path: moved });
  // The refused attempt on this project's folder left its grant at the first revision.
  expect(projects.get(taken.id).grant.revision).toBe(1);
});

test("the commands of a thread are those in its copy, and of a project those in its folder", async () => {
  const copy = await temporaryFolder();
  const { facade, projects, start } = await openProjects({ copy });
  const folder = await temporaryFolder();
  await createRepository(join(folder, "web"), { ".claude/commands/new.md": "New" });
  await createRepository(join(folder, "api"), { "main.ts": "" });
  await createRepository(copy, { ".claude/commands/old.md": "Old" });
  const { id: projectId } = await facade.grantFolder(folder);
  expect(projects.get(projectId).repoDirs).toEqual(["api", "web"]);
  // toMatchObject also compares the length of an array, so the single entry shows that api adds
  // nothing. Below, the thread gets "old" alone, because its copy replaces the folder as root.
  expect(await facade.projectCommands({ projectId })).toMatchObject([{ name: "new", repository: "web" }]);
  const { thread } = start({ projectId });
  expect(await facade.projectCommands({ threadId: thread.id })).toMatchObject([{ name: "old" }]);
});

test("work that waited for a folder does not go on in another one", async () => {
  const { claims, facade, projects } = await openProjects();
  const [old, next] = [await temporaryFolder(), await temporaryFolder()];
  const project = await facade.grantFolder(old);

  // Keeps the old folder claimed until release is resolved, so that the inspection has to wait
  // behind it.
  const release = Promise.withResolvers<void>();
  const running = claims.run([old], () => release.promise);
  const inspected = facade.inspectProject(project.id);
  // Lets the pending promise callbacks run, so that the inspection is already waiting when the
  // folder changes.
  await setImmediate();
  // Changes the grant in storage directly, while the claim on the old folder is still held. The
  // inspection must notice this once its turn comes.
  projects.reconnect(
    project.id,
    { root: next, source: "folder", remoteHost: null },
    await lstat(next, { bigint: true }),
    null,
  );
  release.resolve();
  await running;
  await expect(inspected).rejects.toEqual(
    new ProjectRefused("The project folder changed while this operation was waiting. Try again."),
  );
});

test("a project is removed once nothing runs in it, and comes back with its folder", async () => {
  const { defaultProject, facade, notifyRemoved, set, start } = await openProjects();
  const folder = await temporaryFolder();
  const { id } = await facade.grantFolder(folder);
  // Each start makes a thread of its own, hence the threadCount of 3 further down.
  const runs = [1, 2, 3].map(() => start({ projectId: id }).firstRun);
  const removed = () => facade.removeProject(id);
  await expect(removed()).rejects.toThrow("3 runs are in progress in this folder’s threads. Stop them, then remove");
  // Ends two of the three runs, which leaves one and brings out the singular wording.
  for (const run of runs.slice(1)) set(run, "done");
  await expect(removed()).rejects.toThrow("A run is in progress in this folder’s threads. Stop it, then remove");
  set(runs[0]!, "error");
  // A thread with an agent is missing from threads.list, so the sum of shown runs is 0 while usage
  // still counts a live run. That picks the other message. The thread is not in threadCount
  // either, which stays 3.
  const answer = start({ projectId: id }, { agent: { slug: "writer", bind() {} } }).firstRun;
  await expect(removed()).rejects.toThrow("Tarn or a specialist is writing an answer about this folder.");
  set(answer, "done");
  await expect(facade.removeProject(defaultProject.id)).rejects.toThrow("This is the default project.");
  expect(await removed()).toEqual({ removed: true, threadCount: 3 });
  // A repeated removal answers false and does not notify again, as the single call below confirms.
  expect(await removed()).toEqual({ removed: false, threadCount: 3 });
  expect(notifyRemoved.mock.calls).toEqual([[id]]);
  await expect(facade.assertProjectGrant(id)).rejects.toThrow("This folder was removed from Tarnwick.");

  expect(await facade.projectDetails()).toMatchObject([{ id: defaultProject.id, folder: { state: "missing" } }]);
  // Granting the folder again brings back the same project with its three threads.
  await facade.grantFolder(folder);
  expect((await facade.projectDetails())[1]).toMatchObject({
    id,
    threadCount: 3,
    liveRunCount: 0,
    folder: { state: "available" },
  });
  await removed();
  // Refused above while the other project was shown, the default can go now that it is the last
  // one.
  expect(await facade.removeProject(defaultProject.id)).toMatchObject({ removed: true });
  expect(await facade.projectDetails()).toEqual([]);
});

test("a template's folder becomes a project with a first thread, and keeps the repositories that it declares", async () => {
  const parent = await temporaryFolder();
  const { facade, folders, notifyChanged } = await openProjects({
    templates: {
      list: () => [],
      async makeFolder(_id, parentPath) {
        const root = join(parentPath, "starter");
        // web and api are plain folders of one repository here, and are declared out of
        // alphabetical order. The repoDirs expected below are thus the declared ones.
        await createRepository(root, { "web/index.html": "", "api/main.ts": "" });
        return { root, name: "Starter kit", repoDirs: ["web", "api"] };
      },
    },
  });
  const { project, thread } = await facade.createProjectFromTemplate("starter", parent);
  expect(project).toMatchObject({ name: "Starter kit", repoDirs: ["web", "api"] });
  expect(thread).toMatchObject({ projectId: project.id, title: "Starter kit", starterKind: "template" });
  expect(notifyChanged.mock.calls).toEqual([[thread.id]]);
  // Recording a detection without a result leaves the declared list and its order alone.
  expect(folders.recordDetectedRepoDirs(project.id, null).repoDirs).toEqual(["web", "api"]);
});
