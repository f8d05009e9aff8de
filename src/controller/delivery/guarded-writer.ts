import type { GitRunner } from "../workspace/git/git-runner.ts";
import { guardedEnvironment } from "../workspace/git/guarded-repository.ts";
import type { GitWriter } from "./git-writer.ts";

/**
 * The same git for what the application does by itself: in the repository it starts no program that the folder names, since
 * an agent may have made the repository.
 */
export function guardedWriter(git: GitWriter, repoRoot: string): GitWriter {
  const run: GitRunner = async (call) => {
    if (call.cwd !== repoRoot) return git(call);
    const env = await guardedEnvironment(repoRoot);
    return git({ ...call, env: { ...env, ...call.env } });
  };
  return Object.assign(run, git);
}
