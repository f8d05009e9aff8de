import { mkdtemp, rm } from "node:fs/promises";
import { devNull, tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { GitRunner } from "../workspace/git/git-runner.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { AS_TARN } from "./as-tarn.ts";

const MADE_AT = "2026-01-01T00:00:00Z";

/** Where the starter projects lie. The controller's program lies as deep when it is built as its source does. */
export const startersDirOf = (controllerFile: string) => join(dirname(controllerFile), "../../lib/templates/starters");

type StarterRepositoriesOptions = {
  /** Holds a folder for each starter project, named like its repository. */
  starters: string | null;
  git: GitRunner;
  signal: AbortSignal;
};

/**
 * Stands in for the public repositories of the starter projects, which ship with the application as plain files: makes
 * a repository to clone from. It is gone when this is disposed.
 */
export class StarterRepositories implements AsyncDisposable {
  readonly #options: StarterRepositoriesOptions;
  readonly #made: string[] = [];

  constructor(options: StarterRepositoriesOptions) {
    this.#options = options;
  }

  /**
   * The path of a repository with the project's one commit. The apps file belongs to it: sandboxes go by what is
   * committed.
   */
  async make(fullName: string, appsYaml: string): Promise<string> {
    const { starters, git, signal } = this.#options;
    if (starters === null) throw new Error("The code of the starter projects is missing.");
    const project = join(starters, basename(fullName));
    const repository = await mkdtemp(join(tmpdir(), `tarn-starter-${process.pid}-`));
    this.#made.push(repository);
    // The person's own settings must not change what the project begins with.
    const settings = [
      "-c",
      `core.hooksPath=${devNull}`,
      "-c",
      `core.excludesFile=${devNull}`,
      "-c",
      "core.autocrlf=false",
    ];
    const inProject = [...settings, `--git-dir=${repository}`, `--work-tree=${project}`];
    const env = { ...AS_TARN, GIT_AUTHOR_DATE: MADE_AT, GIT_COMMITTER_DATE: MADE_AT };
    const run = async (argv: string[], input?: string) =>
      gitOk(
        await git({ argv, cwd: project, env, signal, ...(input !== undefined && { input }) }),
        `Unpacking ${fullName}`,
      );
    await run(["init", "--quiet", "--bare", "--template=", "--initial-branch=main", repository]);
    await run([...inProject, "add", "."]);
    const apps = (await run([...inProject, "hash-object", "-w", "--stdin"], appsYaml)).trim();
    await run([...inProject, "update-index", "--add", "--cacheinfo", `100644,${apps},tarn.apps.yml`]);
    await run([...inProject, "commit", "--quiet", "--no-gpg-sign", "--message", "Start of the project"]);
    return repository;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    for (const repository of this.#made) await rm(repository, { recursive: true, force: true, maxRetries: 5 });
  }
}
