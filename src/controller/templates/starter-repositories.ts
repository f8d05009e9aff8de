import { mkdtemp, rm } from "node:fs/promises";
import { devNull, tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { GitWriter } from "../delivery/git-writer.ts";
import { gitOk } from "../delivery/git-writer.ts";
import { AS_TARN } from "./as-tarn.ts";

const MADE_AT = "2026-01-01T00:00:00Z";

type StarterRepositoriesOptions = {
  /** Holds a folder for each starter project, named like its repository. */
  starters: string;
  git: GitWriter;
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

  /** The path of a repository with the project's one commit, which is the same each time. */
  async make(fullName: string): Promise<string> {
    const { starters, git, signal } = this.#options;
    const project = join(starters, basename(fullName));
    const repository = await mkdtemp(join(tmpdir(), "tarn-starter-"));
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
    for (const argv of [
      ["init", "--quiet", "--bare", "--template=", "--initial-branch=main", repository],
      [...inProject, "add", "."],
      [...inProject, "commit", "--quiet", "--no-gpg-sign", "--message", "Start of the project"],
    ])
      gitOk(await git({ argv, cwd: project, env, signal }), `Unpacking ${fullName}`);
    return repository;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    for (const repository of this.#made) await rm(repository, { recursive: true, force: true, maxRetries: 5 });
  }
}
