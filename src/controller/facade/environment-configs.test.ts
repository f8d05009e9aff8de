/*
 * Checks against real temporary folders and a database how apps files are found for a project and
 * its thread copies, how reads are shared, and how the result is summed up. Each test builds its
 * own project through `configured`, changes the folder, the store or the project's repository
 * folders, and then reads again through the facade. Those changes come between reads on purpose,
 * since what is compared is the answer before and after them.
 */
import { lstat, mkdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { projectAppsYamlSchema } from "#ipc/projects.ts";
import type { Log } from "#lib/log.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { threadCopy } from "#test/thread-copy.ts";
import { temporaryThreads } from "#test/threads.ts";
import { ProjectEnvironmentConfigs } from "../storage/environment-configs.ts";
import { Settings } from "../storage/settings.ts";
import { Workspaces } from "../storage/workspaces.ts";
import { Admission } from "./admission.ts";
import { EnvironmentConfigs } from "./environment-configs.ts";
import { SourceClaims } from "./source-claims.ts";

// Runs even when a test fails halfway, so a faked clock can't leak into the next one.
afterEach(() => void vi.useRealTimers());

async function writeFiles(root: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    // Paths such as "tarn/apps.yml" need their folder first; recursive also accepts one that
    // exists already.
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  }
}

/** One project in a folder of its own, which holds the files. */
async function configured(files: Record<string, string> = {}) {
  const { database, projects, start } = await temporaryThreads();
  const folder = await temporaryFolder();
  await writeFiles(folder, files);
  // Bigint keeps device and inode numbers exact, where a plain number would round above 2^53.
  const identity = await lstat(folder, { bigint: true });
  const project = projects.upsert({ root: folder, source: "folder", remoteHost: null }, identity);
  const workspaces = new Workspaces(database);
  const settings = new Settings(database);
  const log = vi.fn<Log>();
  const store = new ProjectEnvironmentConfigs(database);
  const configs = new EnvironmentConfigs({
    admission: new Admission({ closeDatabase() {}, log }),
    log,
    projects,
    settings,
    workspaces,
    claims: new SourceClaims(projects),
    environmentConfigs: store,
  });

  /** A complete copy for a new thread. */
  const copy = async ({ repos = [], files = {} }: { repos?: string[]; files?: Record<string, string> } = {}) => {
    const { thread } = start({ projectId: project.id, place: "sandbox" });
    const { id } = workspaces.begin(thread.id, project.id, project.grant);
    const { checkpoint } = await threadCopy({});
    // Each repository gets the head "a", which comes back as its commit in the resolve request.
    // Being marked prepared also matters for the import, which goes through prepared copies only.
    const workspace = workspaces.markPrepared(id, {
      ...checkpoint,
      repos: repos.map((dir) => ({ dir, head: "a", indexHash: null })),
    });
    await writeFiles(workspace.hostPath, files);
    return workspace;
  };
  return { configs, copy, folder, log, project, projects, settings, store };
}

test("a copy takes over the project's file as it is now, however lately both were read", async () => {
  const { configs, copy, folder, store } = await configured({ "apps.yml": "apps: {web: {}}" });
  const { id } = await copy();
  const source = async () => (await configs.workspaceEnvironmentConfig(id)).configs[0]!.appsYaml;
  store.keep(id, [{ dir: null, source: (await source())! }]);
  await writeFile(join(folder, "apps.yml"), "apps: {api: {}}");
  // The earlier read is still within its five seconds, and the text of the folder's file is not
  // part of its key. The take-over therefore resolves anew and drops the shared read afterwards;
  // otherwise the last read could still tell of web.
  await configs.takeOverProjectConfig(id);
  expect(await source()).toBe("apps: {api: {}}");
});

test("reads of a copy's configs share one result for five seconds, unless something changed or failed", async () => {
  // Only Date is faked, which is what the age of a shared read is measured by; file work keeps its
  // real timers.
  vi.useFakeTimers({ toFake: ["Date"] });
  // The empty files are there to make the folders api and web exist.
  const { configs, copy, folder, project, projects, store } = await configured({ "api/a": "", "web/a": "" });
  const resolve = vi.spyOn(store, "resolve");
  const { id } = await copy({ repos: ["api", "web"] });
  const reads = async () => {
    await configs.workspaceEnvironmentConfig(id);
    return resolve.mock.calls.length;
  };
  // Neither call is awaited before the other starts: the promise is shared from the moment it is
  // made, not once it has settled.
  const [first, second] = [configs.workspaceEnvironmentConfig(id), configs.workspaceEnvironmentConfig(id)];
  expect(await first).toBe(await second);
  // The limit is inclusive: at an age of 5,000 ms the read is still shared, and one millisecond
  // later, at 5,001, a second resolve runs.
  vi.setSystemTime(Date.now() + 5_000);
  expect(await reads()).toBe(1);
  vi.setSystemTime(Date.now() + 1);
  expect(await reads()).toBe(2);
  // The clock stands still here, so the third resolve comes from the changed overrides in the key
  // alone.
  store.save(project.id, id, "web", "apps: {}");
  expect(await reads()).toBe(3);
  expect(resolve).toHaveBeenLastCalledWith({
    projectId: project.id,
    workspaceId: id,
    root: project.grant.hostPath,
    repoDirs: ["api", "web"],
    commits: new Map([
      ["api", "a"],
      ["web", "a"],
    ]),
  });

  // Without its folder the project's root resolves to null. The discard changes the key and so
  // causes the fourth resolve; the fifth happens with the same key and time, because a result
  // without readable files is not kept.
  await rename(folder, `${folder}-moved`);
  try {
    store.discard(project.id, id, "web");
    expect(await reads()).toBe(4);
    expect(await reads()).toBe(5);
  } finally {
    await rename(`${folder}-moved`, folder);
  }
  // Declared folders are no longer "detected" ones, so the copy stops going by its checkpoint's
  // api and web and takes the project's list.
  projects.setRepoDirs(project.id, ["app"]);
  await reads();
  expect(resolve.mock.lastCall![0].repoDirs).toEqual(["app"]);
});

test("apps files that earlier versions left in copies become those copies' own configs, once", async () => {
  const { configs, copy, log, settings, store } = await configured({ "apps.yml": "apps: {}\n" });
  // In order: the project's text but for white space at line ends, which is skipped; a changed
  // one, whose save is made to fail; broken YAML, which is skipped; and a changed one that gets
  // stored. The first copy has no file at all.
  const texts = ["apps: {}  \r\n\n", "apps: { web: {} }", "apps: [", "apps: { api: {} }"];
  const copies = [await copy()];
  for (const text of texts) copies.push(await copy({ files: { "tarn.apps.yml": text } }));
  vi.spyOn(store, "save").mockImplementationOnce(() => {
    throw new Error("The disk is full.");
  });

  await configs.importCopyEnvironmentConfigs();
  expect(copies.map(({ id }) => [...store.overrides(id).values()])).toEqual([[], [], [], [], [texts[3]]]);
  expect(log.mock.calls).toEqual([
    ["A thread copy's apps.yml could not be stored as its config.", new Error("The disk is full.")],
  ]);
  // The failed save is logged but not counted, and the import is still marked as done. The second
  // run thus returns at once, and the saves stay at two.
  expect(settings.get("environment-config.copy-import")).toEqual({ at: expect.any(String), imported: 1 });
  await configs.importCopyEnvironmentConfigs();
  expect(store.save).toHaveBeenCalledTimes(2);
});

/**
 * One name more than the 200 a summary lists, each with a port above 65,535, which the summary
 * turns into null.
 */
const manyApps = Array.from({ length: 201 }, (_, index) => `${"a".repeat(60)}${index}: {port: 70000}`);

test.each<[string, Record<string, string>, object]>([
  [
    "a file",
    { "apps.yml": "apps: {web: {port: 3000}, job: {}}\nservices: {postgres: {image: postgres}}" },
    {
      state: "found",
      path: "apps.yml",
      apps: [
        { name: "web", port: 3000 },
        { name: "job", port: null },
      ],
      services: ["postgres"],
    },
  ],
  [
    "a broken one",
    { "tarn/apps.yml": "port: 1", "apps.yml": "" },
    {
      state: "invalid",
      path: "tarn/apps.yml",
      message: 'tarn/apps.yml: Top-level "port" is not supported. Put app settings under apps.<name>. See line 1.',
    },
  ],
  [
    "none",
    {},
    {
      state: "none",
      message: "No apps.yml found (looked for tarn/apps.yml, .tarn/apps.yml, tarn.apps.yml, apps.yml).",
    },
  ],
  ["more than a window takes", { "apps.yml": `apps: {${manyApps}}` }, { state: "found" }],
  ["a long refusal", { "apps.yml": `apps: {"${"a ".repeat(9_000)}": {}}` }, { state: "invalid" }],
])("the summary of %s", async (_name, files, summary) => {
  const { configs, project } = await configured(files);
  // Parsing throws on a summary that breaks the schema, so the two oversized cases also test the
  // cutting of names and messages.
  expect(projectAppsYamlSchema.parse(await configs.projectAppsYaml(project.id))).toMatchObject(summary);
});

test("of several repositories, the summary tells the first problem", async () => {
  const { configs, folder, project, projects } = await configured({ "web/apps.yml": "apps: {web: {}}", "api/a": "" });
  projects.setRepoDirs(project.id, ["web", "api"]);
  expect(await configs.projectAppsYaml(project.id)).toMatchObject({ state: "found", path: "web/apps.yml" });
  // A single unusable file decides the state, although web's could be used; a repository without
  // any file, as before, does not.
  await symlink("../web/apps.yml", join(folder, "api/apps.yml"));
  expect(await configs.projectAppsYaml(project.id)).toMatchObject({ state: "unreadable", path: "api/apps.yml" });
  // Writing through the link would change web/apps.yml instead, so it has to go first.
  await rm(join(folder, "api/apps.yml"));
  await writeFile(join(folder, "api/apps.yml"), "apps: {web: {}}");
  expect(await configs.projectAppsYaml(project.id)).toMatchObject({
    state: "invalid",
    message: 'api/apps.yml: app "web" is also declared in web/apps.yml. App names must be unique across the project.',
  });
});

test("the person can have the file in the folder count again", async () => {
  const { configs, project, store } = await configured({ "apps.yml": "apps: {web: {}}" });
  store.set(project.id, null, "apps: {api: {}}");
  const summary = async () => projectAppsYamlSchema.parse(await configs.projectAppsYaml(project.id));
  expect(await summary()).toMatchObject({ path: "tarn.apps.yml", apps: [{ name: "api" }], overruled: "apps.yml" });
  // The answer is already the summary after the stored config was unset.
  expect(await configs.useProjectAppsYaml(project.id)).toEqual(await summary());
  // Compares the whole object, so a leftover `overruled` would fail here.
  expect(await summary()).toEqual({
    state: "found",
    path: "apps.yml",
    apps: [{ name: "web", port: null }],
    services: [],
  });
});

test("a stored config is read without the folder, a file in it is not", async () => {
  const { configs, folder, project, store } = await configured();
  await rename(folder, join(await temporaryFolder(), "moved"));
  // With nothing stored, the grant is checked first and its error reaches the caller. Once a
  // config is stored, that check is skipped and the unreachable folder merely counts as null.
  await expect(configs.projectAppsYaml(project.id)).rejects.toThrow("ENOENT");
  store.set(project.id, null, "apps: {web: {}}");
  expect(await configs.projectAppsYaml(project.id)).toMatchObject({ state: "found", path: "tarn.apps.yml" });
});
