import { expect, test } from "vitest";
import { matchRepoConfig, repoMatchError } from "./match-repository.ts";
import { appsConfigStateOf, parseAppsYamlDocument, readWorkspaceAppsYaml } from "./workspace-apps-yaml.ts";

/** Reads a workspace whose repositories have these texts; null for none. */
function readAll(texts: Record<string, string | null>) {
  return readWorkspaceAppsYaml(Object.keys(texts), (dir) => {
    const text = texts[dir ?? "."]!;
    if (text === null) return { ok: false, reason: "missing", path: null, message: "" };
    return parseAppsYamlDocument(dir === null ? "apps.yml" : `${dir}/apps.yml`, text);
  });
}

test("several repositories' files are put together, without those that can't be used", async () => {
  const read = await readAll({
    ".": "tools: [jq]\nenv: {A: 1}\nsecrets: {KEY: old}\nservices: {db: {image: one}}\napps: {web: {}}",
    api: "tools: [jq, fd]\nsecrets: {KEY: new}\nservices: {db: {image: two}}\napps: {api: {}}",
    copy: "apps: {web: {}}",
    broken: "port: 1",
    empty: null,
  });
  expect(read).toMatchObject({
    ok: true,
    path: "apps.yml, api/apps.yml",
    config: {
      tools: [{ spec: "jq" }, { spec: "fd" }],
      env: {},
      secrets: { KEY: "new" },
      services: [{ image: "one" }],
      apps: [{ name: "web" }, { name: "api" }],
    },
    repos: [
      { dir: null, config: { env: { A: "1" } } },
      { dir: "api" },
      { dir: "copy", path: null, source: null },
      { dir: "broken", path: null },
      { dir: "empty", path: null },
    ],
    problems: [
      {
        dir: "copy",
        message: 'copy/apps.yml: app "web" is also declared in apps.yml. App names must be unique across the project.',
      },
      { dir: "broken", reason: "invalid" },
    ],
  });
  expect(appsConfigStateOf(read)).toMatchObject({ state: "declared" });
});

test("the screen that several repositories ask for is there once", async () => {
  const read = await readAll({ a: "desktop: true\napps: {one: {}}", b: "desktop: true\napps: {two: {}}" });
  if (!read.ok) throw new Error(read.message);
  expect(read.problems).toEqual([]);
  expect(read.config.apps.map(({ name }) => name)).toEqual(["one", "desktop-view", "two"]);
  expect(read.config.services).toHaveLength(1);
});

test("without a usable file, the first problem counts, else that there is none", async () => {
  expect(await readAll({ a: null, b: "port: 1" })).toMatchObject({ reason: "invalid", path: "b/apps.yml" });
  const none = await readAll({ ".": null, b: null });
  expect(none).toMatchObject({
    reason: "missing",
    message: "No apps.yml found in ., b (looked for tarn/apps.yml, .tarn/apps.yml, tarn.apps.yml, apps.yml in each).",
  });
  expect(appsConfigStateOf(none)).toEqual({ state: "none" });
  expect(appsConfigStateOf(await readAll({ a: "" }))).toEqual({ state: "none" });
});

test("a repository is found by each of its names, when it is the only one", () => {
  const repo = (ghRepoFullName: string, workspaceDir: string) => ({ displayName: null, workspaceDir, ghRepoFullName });
  const repos = [repo("ada/web", "web"), repo("ada/api", "api"), repo("bob/api", "other")];
  expect(matchRepoConfig(repos, " Web ")).toBe(repos[0]);
  expect(matchRepoConfig(repos, "bob/API")).toBe(repos[2]);
  expect(matchRepoConfig(repos, "api")).toBe(null);
  const known = "ada/web, ada/api, bob/api";
  expect(repoMatchError(repos, "api")).toEqual({
    status: 400,
    message: `repo "api" is ambiguous — use the full name; repos: ${known}`,
  });
  expect(repoMatchError(repos, "ios")).toEqual({
    status: 404,
    message: `repo "ios" is not part of this project — repos: ${known}`,
  });
});
