import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { git, repositoryLayout } from "./git.ts";
import type { GitFile } from "./git-files.ts";
import { createGitRunner, gitOk } from "./git-runner.ts";
import { NO_FOLDER_PROGRAMS } from "./guarded-repository.ts";
import { parseSettings, settingsFile } from "./repository-settings.ts";

/** As many as fit into one command. */
const OBJECTS_AT_ONCE = 1_000;

/** A filter may have to download large files first. */
const runGit = createGitRunner({ timeoutMs: 1_800_000 });

export type CheckOutOptions = {
  /** A checkout of the repository that has the files. */
  repository: string;
  /** By path, with those that steer the checkout of the others. */
  files: ReadonlyMap<string, GitFile>;
  /** An empty folder for them. It becomes a checkout. */
  folder: string;
  signal: AbortSignal | undefined;
};

/**
 * Gets files out of Git as a checkout does, with their line ends and with the filters of the person's own settings. The
 * repository's own filters stay out of it, since an agent may have named them. In the repository nothing changes, but
 * that it keeps the large files which a filter had to download.
 */
export async function checkOutFiles({ repository, files, folder, signal }: CheckOutOptions): Promise<void> {
  const { commonDir } = await repositoryLayout(repository);
  const blobs = [...new Set([...files.values()].map(({ blob }) => blob))];
  const config = await settingsFor(repository, commonDir, blobs[0]!);
  await createRepository(folder, config, join(commonDir, "objects"));
  const own = { GIT_DIR: join(folder, ".git"), GIT_WORK_TREE: folder };
  const run = async (what: string, argv: string[]) => {
    const env = { ...NO_FOLDER_PROGRAMS, ...own };
    gitOk(await runGit({ argv, cwd: folder, env, unasked: true, ...(signal && { signal }) }), what);
  };

  // A partial clone lacks what was never checked out.
  const look = ["cat-file", "--batch-check=%(objectname)"];
  const found = await git(folder, look, { env: own, input: blobs.join("\n") });
  const missing = [...found.matchAll(/^(\S+) missing$/gm)].map(([, blob]) => blob!);
  for (let start = 0; start < missing.length; start += OBJECTS_AT_ONCE) {
    const options = ["--quiet", "--no-tags", "--no-write-fetch-head", "--no-recurse-submodules"];
    const objects = missing.slice(start, start + OBJECTS_AT_ONCE);
    await run("Fetching the files that Git does not have yet", ["fetch", ...options, "origin", ...objects]);
  }

  const entries = [...files].map(([path, { mode, blob }]) => `${mode.toString(8)} ${blob}\t${path}\0`);
  await git(folder, ["update-index", "-z", "--index-info"], { env: own, input: entries.join("") });
  await run("Taking the files out of Git", ["checkout-index", "--all", "--force"]);
}

/**
 * Makes the folder a checkout of its own that can read the objects of another repository. It writes none there: tidying
 * up, Git would take the person's history for garbage.
 */
async function createRepository(folder: string, config: string, objects: string): Promise<void> {
  const gitDir = join(folder, ".git");
  await mkdir(join(gitDir, "objects/info"), { recursive: true });
  await mkdir(join(gitDir, "refs"));
  await writeFile(join(gitDir, "objects/info/alternates"), `${objects}\n`);
  await writeFile(join(gitDir, "config"), config);
  await writeFile(join(gitDir, "HEAD"), "ref: refs/heads/main\n");
}

/** What the person's git has to know of the repository: the form of its ids, and how to make a whole file of an object. */
async function settingsFor(repository: string, commonDir: string, blob: string): Promise<string> {
  const needed = "^(core\\.(autocrlf|eol)|remote\\.origin\\.(url|uploadpack))$";
  return settingsFile([
    ...parseSettings(await git(repository, ["config", "-z", "--get-regexp", needed], { codes: [1] })),
    { name: "core.repositoryformatversion", value: "1" },
    { name: "extensions.objectformat", value: blob.length === 64 ? "sha256" : "sha1" },
    { name: "lfs.storage", value: join(commonDir, "lfs") },
  ]);
}
