/*
 * Checks which apps file a workspace goes by, running ProjectEnvironmentConfigs on a temporary
 * database and real folders. Each test takes its setup from stored(), then alters the stored texts
 * or the folder and resolves again, as a result shows the state at the time of its call only.
 * Resolving can itself write: a kept text may become the workspace's own config on the way. The
 * steps within a test therefore build on each other and can't be reordered.
 */
import { rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { temporaryThreads } from "#test/threads.ts";
import { ProjectEnvironmentConfigs } from "./environment-configs.ts";
import { Workspaces } from "./workspaces.ts";

/** A project whose folder has an apps file, and a copy of it. */
async function stored() {
  const { database, project, sqlite, start } = await temporaryThreads();
  const root = await temporaryFolder();
  await writeFile(join(root, "apps.yml"), "apps: {web: {}}\n");
  const { thread } = start({ place: "sandbox" });
  // This makes the row that ties the workspace to its project. Without it, every call that names
  // the workspace fails as not belonging to the project.
  const { id: workspaceId } = new Workspaces(database).begin(thread.id, project.id, project.grant);
  const configs = new ProjectEnvironmentConfigs(database);
  const resolve = async () => {
    // With null for repoDirs only the root is resolved, so there is one config and index 0 is it.
    // No commits are passed, so the text that a commit had plays no part here.
    const resolution = await configs.resolve({ projectId: project.id, workspaceId, root, repoDirs: null });
    return { ...resolution, config: resolution.configs[0]! };
  };
  return { configs, projectId: project.id, workspaceId, root, resolve, sqlite };
}

test("a copy goes by its own config, else by the project's, else by the folder's file", async () => {
  const { configs, projectId, workspaceId, resolve } = await stored();
  const fromFolder = await resolve();
  expect(fromFolder.config).toMatchObject({ configScope: "project", appsYaml: "apps: {web: {}}\n" });

  // "." and null both stand for the root and are stored under the empty key, so the later calls
  // with null meet this same entry.
  configs.set(projectId, ".", "apps: {api: {}}");
  const fromProject = await resolve();
  expect(fromProject.config).toMatchObject({ projectAppsYaml: "apps: {api: {}}", divergesFromProject: false });
  // A stored text is parsed under the name tarn.apps.yml, although the file in the folder is
  // apps.yml.
  expect(fromProject.read).toMatchObject({ path: "tarn.apps.yml", config: { apps: [{ name: "api" }] } });

  // Trailing blanks and another line ending leave the document the same. An empty text is never
  // counted as diverging, yet it still is the workspace's own config. An added comment does make a
  // difference.
  for (const [text, divergesFromProject] of [
    ["apps: {api: {}}  \r\n", false],
    ["", false],
    ["apps: {api: {}} # mine", true],
  ] as const) {
    configs.save(projectId, workspaceId, null, text);
    const { config } = await resolve();
    expect(config).toMatchObject({ configScope: "workspace", appsYaml: text, divergesFromProject });
  }
  const own = await resolve();
  // The fingerprint hashes the folder, the text that counts and the reason of a failure. Three
  // different texts were in force, so three values are due.
  expect(new Set([fromFolder, fromProject, own].map(({ fingerprint }) => fingerprint)).size).toBe(3);

  expect(configs.discard(projectId, workspaceId, null)).toBe(true);
  // The result tells whether a row was deleted, so the second call has nothing left to report.
  expect(configs.discard(projectId, workspaceId, null)).toBe(false);
  expect((await resolve()).fingerprint).toBe(fromProject.fingerprint);
});

test("a copy keeps the apps file that its sandbox was set up with, until it goes by the project's again", async () => {
  const { configs, projectId, workspaceId, root, resolve } = await stored();
  const SET_UP = "apps: {web: {}}\n";
  await createRepository(root, { "apps.yml": SET_UP });
  // This only notes the text in the settings. A config of the workspace's own is stored later, by
  // the first resolve that finds the project certain to have something else.
  configs.keep(workspaceId, [{ dir: null, source: SET_UP }]);
  const commit = async (text: string | null) => {
    if (text === null) runGit(root, "rm", "-q", "apps.yml");
    else await writeFile(join(root, "apps.yml"), text);
    runGit(root, "add", "--all");
    runGit(root, "commit", "-qm", "Next");
    return (await resolve()).config;
  };
  const kept = { appsYaml: SET_UP, effective: { ok: true } };
  // One that can't be used may be whole again in a moment.
  expect(await commit("apps: [")).toMatchObject({ ...kept, configScope: "project" });
  await rename(root, `${root}-away`);
  expect((await resolve()).config).toMatchObject({ ...kept, configScope: "project", divergesFromProject: false });
  // The folder has to be back before the next commit, which writes and runs git in it.
  await rename(`${root}-away`, root);

  // A file that is certainly gone counts as known, unlike a broken one. Now the kept text is
  // stored for the workspace, which is why it diverges.
  expect(await commit(null)).toMatchObject({ ...kept, projectAppsYaml: null, divergesFromProject: true });
  expect(await commit("apps: {api: {}}")).toMatchObject({ ...kept, divergesFromProject: true });
  // Besides deleting the stored text, discard sets the note of the setup to null. Otherwise the
  // next resolve would find "web" differing from "api" and store it again.
  expect(configs.discard(projectId, workspaceId, null)).toBe(true);
  expect((await resolve()).config).toMatchObject({ appsYaml: "apps: {api: {}}", configScope: "project" });
});

test("a copy that was not set up yet goes by the apps file of its own commit, until it takes the project's", async () => {
  const { configs, projectId, workspaceId, root } = await stored();
  await createRepository(root, { "apps.yml": "apps: {next: {}}" });
  // The key null is the root, as resolve looks it up. The commit is read now, so that it still
  // names the "next" text after the file changes.
  const commits = new Map([[null, runGit(root, "rev-parse", "HEAD").trim()]]);
  const resolve = async () =>
    (await configs.resolve({ projectId, workspaceId, root, repoDirs: null, commits })).configs[0]!;
  expect(await resolve()).toMatchObject({ configScope: "project", isKept: false });
  await writeFile(join(root, "apps.yml"), "apps: {main: {}}");
  runGit(root, "commit", "-qam", "Another port");
  // The project moved on to "main", so the text of the first commit is stored for the workspace
  // and noted as kept. isKept holds while the stored text equals that note, which the save below
  // ends.
  expect(await resolve()).toMatchObject({ appsYaml: "apps: {next: {}}", divergesFromProject: true, isKept: true });
  configs.save(projectId, workspaceId, null, "apps: {own: {}}");
  expect(await resolve()).toMatchObject({ appsYaml: "apps: {own: {}}", isKept: false });
  configs.discard(projectId, workspaceId, null);
  // The null that discard noted also stops the commit from being consulted again, though resolve
  // still passes it.
  expect(await resolve()).toMatchObject({ appsYaml: "apps: {main: {}}", configScope: "project" });
});

test("the project's stored config tells of a file that says something else, until it is removed", async () => {
  const { configs, projectId, resolve } = await stored();
  // The file ends in a line break and this text doesn't, but they are the same document, so
  // nothing is overruled.
  configs.set(projectId, null, "apps: {web: {}}");
  expect(await resolve()).toMatchObject({ config: { overruled: null }, read: { ignored: [] } });
  configs.set(projectId, null, "apps: {api: {}}");
  const ignored = [expect.stringMatching(/^apps\.yml does not count/)];
  expect(await resolve()).toMatchObject({ config: { overruled: "apps.yml" }, read: { ignored } });
  configs.unset(projectId, null);
  expect((await resolve()).config).toMatchObject({ appsYaml: "apps: {web: {}}\n", overruled: null });
});

test("promoting moves a copy's config to the project", async () => {
  const { configs, projectId, workspaceId } = await stored();
  // With nothing to discard, promote returns before it writes to the project.
  expect(configs.promote(projectId, workspaceId, null)).toBe(false);
  // An empty text is a config too: promote must move it and not take it for none.
  configs.save(projectId, workspaceId, "api", "");
  expect(configs.promote(projectId, workspaceId, "api")).toBe(true);
  expect([...configs.list(projectId)]).toEqual([["api", ""]]);
  expect(configs.overrides(workspaceId).size).toBe(0);
});

test("a text that can't be parsed and another project's copy change nothing", async () => {
  const { configs, projectId, workspaceId, root } = await stored();
  configs.save(projectId, workspaceId, null, "apps: {}");
  expect(() => configs.set(projectId, null, "port: 1")).toThrow('Top-level "port"');
  expect(() => configs.save(projectId, workspaceId, null, "tools: [nodejs@22]")).toThrow("nodejs_22");
  const foreign = "Workspace does not belong to this project.";
  // No row joins this workspace to "other", and that is checked before anything is written.
  // promote meets the check through discard, and resolve rejects because it is async.
  expect(() => configs.save("other", workspaceId, null, "")).toThrow(foreign);
  expect(() => configs.discard("other", workspaceId, null)).toThrow(foreign);
  expect(() => configs.promote("other", workspaceId, null)).toThrow(foreign);
  await expect(configs.resolve({ projectId: "other", workspaceId, root, repoDirs: null })).rejects.toThrow(foreign);
  expect([...configs.overrides(workspaceId)]).toEqual([["", "apps: {}"]]);
  expect(configs.list(projectId).size).toBe(0);
});

test("a stored text that a later version refuses is a result, and stays where it is", async () => {
  const { configs, projectId, workspaceId, resolve, sqlite } = await stored();
  configs.save(projectId, workspaceId, null, "apps: {}");
  const { fingerprint } = await resolve();
  // Plain SQL passes by the parsing in save, which would refuse this text.
  sqlite.exec("UPDATE workspace_repo_environment_overrides SET apps_yml = 'port: 1'");
  const refused = await resolve();
  expect(refused.read).toMatchObject({ ok: false, reason: "invalid", path: "tarn.apps.yml" });
  expect(refused.fingerprint).not.toBe(fingerprint);
  // promote deletes the workspace's text before set parses it and throws. The text is still there
  // afterwards only because both steps share one transaction.
  expect(() => configs.promote(projectId, workspaceId, null)).toThrow('Top-level "port"');
  expect(configs.overrides(workspaceId).get("")).toBe("port: 1");
});
