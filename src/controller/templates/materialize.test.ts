import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { expect, test, vi } from "vitest";
import { normalizeSeedTemplate } from "#lib/templates/seed.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { GitWriter } from "../delivery/git-writer.ts";
import { createGitWriter } from "../delivery/git-writer.ts";
import type { MaterializeOptions } from "./materialize.ts";
import { claimFolder, materializeTemplate } from "./materialize.ts";

const CLOSED = "Tarnwick closed while making the project from the template. Nothing was kept; use the template again.";
const APPS = "apps:\n  web:\n    startup: npm run dev\n";

/** A template of repositories that stand on this disk, by their folder's name. */
async function template(name: string, repos: Record<string, { files: Record<string, string>; appsYml?: string }>) {
  const home = await temporaryFolder();
  for (const [repo, { files }] of Object.entries(repos)) await createRepository(join(home, repo), files);
  const seed = normalizeSeedTemplate({
    template: { slug: "some", name },
    repos: Object.entries(repos).map(([repo, { appsYml }]) => ({
      ghRepoId: 1,
      ghRepoFullName: `maker/${repo}`,
      appsYmlOverride: appsYml,
    })),
  });
  const parent = await temporaryFolder();
  const log = vi.fn();
  const make = (options: Partial<MaterializeOptions> = {}) =>
    materializeTemplate(seed, parent, {
      log,
      signal: new AbortController().signal,
      isInAppStorage: () => false,
      cloneAddress: (fullName) => join(home, basename(fullName)),
      ...options,
    });
  return { home, log, make, parent };
}

test("a repository is cloned with its history and no way back, each time into a new folder", async () => {
  const { make, parent } = await template("Süße  Todos!", { todo: { files: { "main.ts": "" }, appsYml: APPS } });
  expect(await make()).toEqual({ root: join(parent, "su-e-todos"), repoDirs: null });
  const { root } = await make();
  expect(root).toBe(join(parent, "su-e-todos-2"));
  expect(runGit(root, "log", "--format=%an %s")).toBe("Ada First\n");
  expect(runGit(root, "remote")).toBe("");
  expect(runGit(root, "status", "--short")).toBe("?? tarn.apps.yml\n");
  expect(await readFile(join(root, "tarn.apps.yml"), "utf8")).toBe(APPS);

  for (let number = 3; number < 200; number++) await mkdir(join(parent, `su-e-todos-${number}`));
  await expect(make()).rejects.toThrow("There are already too many folders named su-e-todos here.");
});

test("several repositories become one that has the history of all", async () => {
  const { log, make } = await template("Shop", {
    web: { files: { "index.html": "", "tarn/apps.yml": "apps: {}" }, appsYml: APPS },
    api: { files: { "main.ts": "" }, appsYml: APPS },
    docs: { files: { "a.md": "" }, appsYml: "apps: [" },
    data: { files: { "a.csv": "" }, appsYml: "# Nothing runs here.\n" },
  });
  const { root, repoDirs } = await make();
  expect(repoDirs).toEqual(["web", "api", "docs", "data"]);
  expect(runGit(root, "log", "-1", "--format=%an: %s", "main")).toBe(
    "Tarn: chore: combine maker/web and maker/api and maker/docs and maker/data\n",
  );
  expect(runGit(root, "log", "-1", "--format=%P").trim().split(" ")).toHaveLength(4);
  expect(runGit(root, "status", "--short", "--untracked-files=all")).toBe("?? api/tarn.apps.yml\n");
  expect(log.mock.calls).toEqual([
    [
      "The Shop template's apps.yml for maker/docs could not be used; the project is made without it.",
      expect.any(String),
    ],
  ]);
});

test("a failed step and a close leave nothing behind, and take nothing else along", async () => {
  const { home, make, parent } = await template("Todo", { todo: { files: { "main.ts": "" } } });
  await mkdir(join(parent, "todo"));
  await writeFile(join(parent, "todo/mine.txt"), "");
  await expect(make({ cloneAddress: () => join(home, "gone") })).rejects.toThrow(
    /^Cloning maker\/todo failed: fatal: .*does not exist/,
  );

  // Git is asked to stop while it works, and still writes before it ends.
  const closing = new AbortController();
  const git = createGitWriter();
  const slow = (async (call) => {
    const result = await git(call);
    closing.abort(new Error("Closing."));
    await writeFile(join(call.cwd, "late.txt"), "");
    return result;
  }) as GitWriter;
  await expect(make({ git: slow, signal: closing.signal })).rejects.toThrow(CLOSED);
  await expect(make({ signal: closing.signal })).rejects.toThrow(CLOSED);
  expect(await readdir(parent, { recursive: true })).toEqual(["todo", "todo/mine.txt"]);
});

test("a project is put into folders only, and apart from the app's own data", async () => {
  const { home, make, parent } = await template("Todo", { todo: { files: { "main.ts": "" } } });
  await expect(make({ isInAppStorage: (folder) => folder === join(parent, "todo") })).rejects.toThrow(
    "Choose a folder separate from Tarnwick app storage.",
  );
  const file = normalizeSeedTemplate({ template: { slug: "some", name: "Todo" }, repos: [] });
  const options = { log: vi.fn(), signal: new AbortController().signal, isInAppStorage: () => false };
  await expect(materializeTemplate(file, join(home, "todo/main.ts"), options)).rejects.toThrow(
    "Choose a folder to put the project in.",
  );
  expect(existsSync(join(parent, "todo"))).toBe(false);

  const gone = join(parent, "gone");
  for (const attempt of [() => claimFolder(gone, "todo"), () => materializeTemplate(file, gone, options)]) {
    const failure = await attempt().catch((error) => error);
    expect(sentenceOf(failure, "")).toBe("Tarnwick can’t create a folder there. Choose another place.");
  }
});

test.each(["maker/..", "maker/.git", "../maker/todo"])("a repository named %s cannot leave its folder", (name) => {
  const file = { template: { slug: "some", name: "Todo" }, repos: [{ ghRepoId: 1, ghRepoFullName: name }] };
  expect(() => normalizeSeedTemplate(file)).toThrow();
});
