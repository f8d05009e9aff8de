import { lstat, rename } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { projectAppsYamlSchema } from "#ipc/projects.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { threadCopy } from "#test/thread-copy.ts";
import { temporaryThreads } from "#test/threads.ts";
import type { Log } from "../log.ts";
import { Settings } from "../storage/settings.ts";
import { Workspaces } from "../workspace/workspaces.ts";
import { Admission } from "./admission.ts";
import type { AppsFileRead, EnvironmentConfigStore } from "./environment-config-store.ts";
import { EnvironmentConfigs } from "./environment-configs.ts";
import { SourceClaims } from "./source-claims.ts";

const declared: AppsFileRead = {
  ok: true,
  path: "apps.yml",
  config: { apps: [{ name: "web", port: 3000 }], services: [{ name: "postgres" }] },
};
const unreadable: AppsFileRead = { ok: false, reason: "unreadable", path: null, message: "The folder is gone." };

afterEach(() => void vi.useRealTimers());

/** One project in a folder of its own, and environment configs that answer as the test says. */
async function configured({ read = declared }: { read?: AppsFileRead } = {}) {
  const { database, projects, start } = await temporaryThreads();
  const folder = await temporaryFolder();
  const identity = await lstat(folder, { bigint: true });
  const project = projects.upsert({ root: folder, source: "folder", remoteHost: null }, identity);
  const workspaces = new Workspaces(database);
  const settings = new Settings(database);
  const log = vi.fn<Log>();

  const answers = {
    read,
    stored: new Map<string, string>(),
    overrides: new Map<string, string>(),
    /** The apps files in the copies, by the copies' folders. */
    inCopies: new Map<string, string>(),
    saved: [] as unknown[],
  };
  const resolve = vi.fn<EnvironmentConfigStore["resolve"]>(async () => ({
    configs: [{ dir: null, baseline: answers.read, projectAppsYaml: "apps: {}\n", configScope: "project" }],
    read: answers.read,
    fingerprint: "",
  }));
  const store: EnvironmentConfigStore = {
    list: () => answers.stored,
    overrides: () => answers.overrides,
    resolve,
    save(...saved) {
      if (saved[3] === "bad") throw new Error("No.");
      answers.saved.push(saved);
    },
    async readFolder(root) {
      const source = answers.inCopies.get(root);
      return source === undefined ? unreadable : { ...declared, source };
    },
    isSameDocument: (text, other) => text.trim() === other?.trim(),
  };
  const configs = new EnvironmentConfigs({
    admission: new Admission({ closeDatabase() {}, log }),
    log,
    projects,
    settings,
    workspaces,
    claims: new SourceClaims(projects),
    store,
  });

  /** A complete copy for a new thread. */
  const copy = async (repos: string[] = []) => {
    const { thread } = start({ projectId: project.id, place: "sandbox" });
    const { id } = workspaces.begin(thread.id, project.id, project.grant);
    const { checkpoint } = await threadCopy({});
    return workspaces.markPrepared(id, {
      ...checkpoint,
      repos: repos.map((dir) => ({ dir, head: "a", indexHash: null })),
    });
  };
  return { answers, configs, copy, folder, log, project, projects, resolve, settings };
}

test("reads of a copy's configs share one result for five seconds, unless something changed or failed", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const { answers, configs, copy, project, projects, resolve } = await configured();
  const { id } = await copy(["api", "web"]);
  const reads = async () => {
    await configs.workspaceEnvironmentConfig(id);
    return resolve.mock.calls.length;
  };
  const [first, second] = [configs.workspaceEnvironmentConfig(id), configs.workspaceEnvironmentConfig(id)];
  expect(await first).toBe(await second);
  vi.setSystemTime(Date.now() + 5_000);
  expect(await reads()).toBe(1);
  vi.setSystemTime(Date.now() + 1);
  expect(await reads()).toBe(2);
  answers.overrides.set("web", "apps: {}");
  expect(await reads()).toBe(3);
  expect(resolve).toHaveBeenLastCalledWith({
    projectId: project.id,
    workspaceId: id,
    root: project.grant.hostPath,
    repoDirs: ["api", "web"],
  });

  answers.read = unreadable;
  answers.overrides.clear();
  expect(await reads()).toBe(4);
  expect(await reads()).toBe(5);
  projects.setRepoDirs(project.id, ["app"]);
  await reads();
  expect(resolve.mock.lastCall![0].repoDirs).toEqual(["app"]);
});

test("apps files that earlier versions left in copies become those copies' own configs, once", async () => {
  const { answers, configs, copy, log, project, settings } = await configured();
  const copies = [await copy(), await copy(), await copy(), await copy()];
  const texts = ["apps: {}\n\n", "apps: { web: {} }", "bad"];
  for (const [index, text] of texts.entries()) answers.inCopies.set(copies[index]!.hostPath, text);

  await configs.importCopyEnvironmentConfigs();
  expect(answers.saved).toEqual([[project.id, copies[1]!.id, null, "apps: { web: {} }"]]);
  expect(log.mock.calls).toEqual([["A thread copy's apps.yml could not be stored as its config.", new Error("No.")]]);
  expect(settings.get("environment-config.copy-import")).toEqual({ at: expect.any(String), imported: 1 });
  await configs.importCopyEnvironmentConfigs();
  expect(answers.saved).toHaveLength(1);
});

const broken = { ok: false, reason: "invalid", path: "api/apps.yml", message: "No such tool." } as const;

test.each<[string, AppsFileRead, object]>([
  [
    "a file",
    declared,
    { state: "found", path: "apps.yml", apps: [{ name: "web", port: 3000 }], services: ["postgres"] },
  ],
  ["a broken one among several", { ...declared, problems: [broken] }, { state: "invalid", path: "api/apps.yml" }],
  ["none", { ...broken, reason: "missing" }, { state: "none", message: "No such tool." }],
  ["one behind a link", { ...broken, reason: "symlink" }, { state: "unreadable", path: "api/apps.yml" }],
  [
    "more than a window takes",
    {
      ...declared,
      path: "p".repeat(2_000),
      config: { services: [], apps: Array.from({ length: 201 }, () => ({ name: "web", port: null })) },
    },
    { state: "found", path: "p".repeat(1_024) },
  ],
])("the summary of %s", async (_name, read, summary) => {
  const { configs, project } = await configured({ read });
  const answer = await configs.projectAppsYaml(project.id);
  expect(projectAppsYamlSchema.parse(answer)).toMatchObject(summary);
});

test("a stored config is read without the folder, a file in it is not", async () => {
  const { answers, configs, folder, project, resolve } = await configured();
  await rename(folder, join(await temporaryFolder(), "moved"));
  await expect(configs.projectAppsYaml(project.id)).rejects.toThrow("ENOENT");
  answers.stored.set("", "apps: {}");
  expect(await configs.projectAppsYaml(project.id)).toMatchObject({ state: "found" });
  expect(resolve.mock.lastCall![0].root).toBe(null);
});
