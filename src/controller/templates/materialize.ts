import { lstat, mkdir, realpath, rm, stat, writeFile } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import type { Log } from "#lib/log.ts";
import { BLANK_PROJECT_COMMIT, BLANK_PROJECT_FILES, BLANK_TEMPLATE } from "#lib/templates/blank-project.ts";
import type { SeedRepo, SeedTemplate } from "#lib/templates/seed.ts";
import { APPS_YAML_CANDIDATES } from "#sandbox/definition/workspace-apps-yaml.ts";
import { isClosed, isMissing, lstatIfPresent } from "../base/paths.ts";
import { explained } from "../base/sentence-of.ts";
import { ProjectRefused } from "../storage/projects.ts";
import type { GitRunner } from "../workspace/git/git-runner.ts";
import { createGitRunner, gitOk } from "../workspace/git/git-runner.ts";
import { AS_TARN } from "./as-tarn.ts";
import { templateAppsYaml } from "./template-apps-files.ts";

const CLOSED = "Tarnwick closed while making the project from the template. Nothing was kept; use the template again.";
const NO_PLACE = "Tarnwick can’t create a folder there. Choose another place.";
const FOLDER_NAMES = 199;

export type MaterializeOptions = {
  log: Log;
  signal: AbortSignal;
  isInAppStorage(folder: string): boolean;
  git?: GitRunner;
  /** Where a repository is cloned from: an address or a path that git can read. */
  cloneAddress?(fullName: string): string | Promise<string>;
};

export type MadeFolder = {
  root: string;
  /** The folders of the template's repositories, when it has several. */
  repoDirs: string[] | null;
};

/** Makes a new folder with the template's code below the parent. When that fails, nothing of the folder stays. */
export async function materializeTemplate(
  template: SeedTemplate,
  parent: string,
  options: MaterializeOptions,
): Promise<MadeFolder> {
  const { signal, isInAppStorage } = options;
  if (signal.aborted) throw new ProjectRefused(CLOSED);
  const place = await realpath(parent).catch((error) => {
    throw withNoPlace(error);
  });
  if (!(await stat(place)).isDirectory()) throw new ProjectRefused("Choose a folder to put the project in.");
  const name = folderName(template.name);
  if (isInAppStorage(join(place, name)))
    throw new ProjectRefused("Choose a folder separate from Tarnwick app storage.");

  const root = await claimFolder(place, name);
  const claimed = await lstat(root);
  try {
    const repoDirs = await fill(root, template, options);
    signal.throwIfAborted();
    return { root, repoDirs };
  } catch (error) {
    // Git has ended by now. The first failure is the one to tell.
    await removeClaimed(root, claimed).catch((reason) =>
      options.log(`Could not remove the unfinished ${root}.`, reason),
    );
    if (signal.aborted) throw new ProjectRefused(CLOSED);
    // The git writer's own sentence speaks of a thread's changes.
    throw error instanceof Error && isMissing(error.cause) ? new Error("Install Git to use a template.") : error;
  }
}

/** Creates a folder that was not there before: of this name, or with the next free number. */
export async function claimFolder(parent: string, name: string): Promise<string> {
  for (let number = 1; number <= FOLDER_NAMES; number++) {
    const folder = join(parent, number === 1 ? name : `${name}-${number}`);
    try {
      await mkdir(folder);
      return folder;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "EEXIST") continue;
      throw withNoPlace(error);
    }
  }
  throw new ProjectRefused(`There are already too many folders named ${name} here. Choose another place.`);
}

/** A folder that is gone or closed takes no project. */
const withNoPlace = (error: unknown) => (isClosed(error) || isMissing(error) ? explained(error, NO_PLACE) : error);

/** Letters, digits and hyphens only, so that the folder lies in the parent whatever the template is called. */
function folderName(templateName: string): string {
  const slug = templateName
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, "-")
    .replace(/-+/g, "-")
    .replace(/^-|-$/g, "");
  return slug.slice(0, 48) || "project";
}

/** Removes the folder, unless another one has taken its place. */
async function removeClaimed(root: string, claimed: { dev: number; ino: number }): Promise<void> {
  const found = await lstatIfPresent(root);
  if (found?.dev !== claimed.dev || found.ino !== claimed.ino) return;
  // A helper of a killed git may write one more file while its folder goes.
  await rm(root, { recursive: true, force: true, maxRetries: 5 });
}

async function fill(root: string, template: SeedTemplate, options: MaterializeOptions): Promise<string[] | null> {
  const { log, cloneAddress = publicAddress } = options;
  const { repos } = template;
  const git = gitSteps(root, options);
  if (template.slug === BLANK_TEMPLATE) await startBlank(root, git);
  else if (repos.length === 1) await cloneOne(root, repos[0]!, git, cloneAddress);
  else await combine(repos, git, cloneAddress);

  const severalRepos = template.slug !== BLANK_TEMPLATE && repos.length > 1;
  for (const { repo, text } of templateAppsYaml(template, log)) {
    const folder = severalRepos ? join(root, repoDir(repo)) : root;
    const own = await Promise.all(APPS_YAML_CANDIDATES.map((name) => lstatIfPresent(join(folder, name))));
    if (own.every((found) => !found)) await writeFile(join(folder, "tarn.apps.yml"), text, { flag: "wx" });
  }
  return severalRepos ? repos.map(repoDir) : null;
}

type GitSteps = (what: string, argv: readonly string[]) => Promise<string>;

/** Runs git in the folder, one step after the other, until the signal says that no more is wanted. */
function gitSteps(cwd: string, { signal, git = createGitRunner() }: MaterializeOptions): GitSteps {
  return async (what, argv) => {
    signal.throwIfAborted();
    return gitOk(await git({ argv, cwd, signal, env: AS_TARN }), what).trim();
  };
}

async function startBlank(root: string, git: GitSteps): Promise<void> {
  await git("Creating the repository", ["init", "--quiet", "--initial-branch=main"]);
  for (const [name, text] of Object.entries(BLANK_PROJECT_FILES))
    await writeFile(join(root, name), text, { flag: "wx" });
  // Some people keep agents' files out of all their repositories; this one begins with them.
  await git("Adding the first files", ["add", "--force", "."]);
  const withoutHooks = ["-c", `core.hooksPath=${devNull}`];
  const commit = ["commit", "--quiet", "--no-gpg-sign", "--no-verify", "--message", BLANK_PROJECT_COMMIT];
  await git("The first commit", [...withoutHooks, ...commit]);
}

type CloneAddress = NonNullable<MaterializeOptions["cloneAddress"]>;

/** The project keeps the template's history, and pushes nothing back to it. */
async function cloneOne(root: string, repo: SeedRepo, git: GitSteps, address: CloneAddress): Promise<void> {
  const name = repo.ghRepoFullName;
  await git(`Cloning ${name}`, ["clone", "--quiet", "--origin", "origin", "--", await address(name), root]);
  await git(`Detaching ${name}`, ["remote", "remove", "origin"]);
}

/** Makes one repository of several: a commit that merges their histories, each below its own folder. */
async function combine(repos: readonly SeedRepo[], git: GitSteps, address: CloneAddress): Promise<void> {
  const combining = "Combining the repositories";
  await git("Creating the repository", ["init", "--quiet", "--initial-branch=main"]);
  const heads: string[] = [];
  for (const repo of repos) {
    const name = repo.ghRepoFullName;
    await git(`Cloning ${name}`, ["fetch", "--quiet", "--no-tags", "--", await address(name), "HEAD"]);
    const head = await git(`Reading ${name}`, ["rev-parse", "--verify", "FETCH_HEAD^{commit}"]);
    await git(`Adding ${name}`, ["read-tree", `--prefix=${repoDir(repo)}/`, "-u", head]);
    heads.push(head);
  }
  const tree = await git(combining, ["write-tree"]);
  const message = `chore: combine ${repos.map(({ ghRepoFullName }) => ghRepoFullName).join(" and ")}`;
  const parents = heads.flatMap((head) => ["-p", head]);
  const commit = await git(combining, ["commit-tree", "--no-gpg-sign", tree, ...parents, "-m", message]);
  await git(combining, ["update-ref", "refs/heads/main", commit]);
}

function repoDir({ ghRepoFullName }: SeedRepo): string {
  return ghRepoFullName.slice(ghRepoFullName.indexOf("/") + 1);
}

function publicAddress(fullName: string): string {
  return `https://github.com/${fullName}.git`;
}
