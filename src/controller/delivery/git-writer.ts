import { createHash } from "node:crypto";
import { open, rm } from "node:fs/promises";
import { KeptOutput } from "../base/tool-process.ts";
import type { GitCall, GitRunner, GitRunnerOptions } from "../workspace/git/git-runner.ts";
import { createGitRunner, GIT_LIMITS, gitOk, gitStarter } from "../workspace/git/git-runner.ts";

export type GitFileCall = Pick<GitCall, "argv" | "cwd" | "env" | "input" | "within">;

export type GitFile = {
  /** The SHA-256 of what was written. */
  hash: string;
  size: number;
};

/** Runs the person's own git, with their settings and hooks, for what delivery writes into their repositories. */
export type GitWriter = GitRunner & {
  /** The person's environment, of which git gets what is no secret. */
  readonly env: NodeJS.ProcessEnv;
  /** Writes the output of a command into a new file; `what` names the step in the sentence of a failure. */
  toFile(call: GitFileCall, destination: string, what: string): Promise<GitFile>;
};

export function createGitWriter(options: GitRunnerOptions = {}): GitWriter {
  const start = gitStarter(options);
  const { env = process.env, outputBytes = GIT_LIMITS.outputBytes } = options;

  async function toFile(call: GitFileCall, destination: string, what: string): Promise<GitFile> {
    // An existing file is a failure, and so is a link.
    await using file = await open(destination, "wx", 0o600);
    try {
      const git = start(call);
      const stderr = new KeptOutput(git.stderr, outputBytes);
      const digest = createHash("sha256");
      let size = 0;
      let writing = Promise.resolve();
      let failure: unknown;
      git.stdout.on("data", (piece: Buffer) => {
        // Git waits while the piece is written, so that one is held at a time.
        git.stdout.pause();
        digest.update(piece);
        size += piece.length;
        writing = file.writeFile(piece).then(
          () => void git.stdout.resume(),
          (error) => {
            failure = error;
            git.stop();
          },
        );
      });
      const exitCode = await git.ended;
      await writing;
      if (failure) throw failure;
      gitOk({ exitCode, stdout: "", stderr: git.errorText(stderr) }, what);
      await file.sync();
      return { hash: digest.digest("hex"), size };
    } catch (error) {
      // The first failure is the one to tell.
      await rm(destination, { force: true }).catch(() => {});
      throw error;
    }
  }

  return Object.assign(createGitRunner(options), { env, toFile });
}
