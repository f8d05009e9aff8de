import { realpath } from "node:fs/promises";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { FolderPlace } from "#lib/agent-engines/engine/place-folder.ts";
import { unlimitedHelpers } from "#lib/agent-engines/engine/place-hidden.ts";
import { limitedCommand, sharedFolders, writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { lookAt } from "../base/paths.ts";
import type { GitResult } from "../workspace/git/git-runner.ts";
import { baseEnv, GIT_LIMITS, gitOk } from "../workspace/git/git-runner.ts";
import { guardedEnvironment, withSettings } from "../workspace/git/guarded-repository.ts";
import type { GitSetting } from "../workspace/git/repository-settings.ts";
import type { GitWriter } from "./git-writer.ts";
import { withPrograms } from "./remote-programs.ts";

type UnaskedPushOptions = {
  git: GitWriter;
  repoRoot: string;
  /** The name of the remote. */
  remote: string;
  /** Settings of the repository's that name programs which may start all the same. */
  programs: readonly GitSetting[];
  /** The folder with the application's data, which no hook gets to read. */
  dataDir: string;
};

const PREPARING = "Preparing the push";

/**
 * What a push needs that the person did not ask for: git starts no program that the folder names, and the hooks on both
 * ends write no further than an agent's commands.
 */
export class UnaskedPush {
  /** In which git pushes. */
  readonly env: Record<string, string>;
  /** Hooks would run here with all the person's rights. */
  readonly isUnlimited: boolean;
  readonly #options: UnaskedPushOptions;
  readonly #address: string;
  readonly #hook: string | null;

  private constructor(
    options: UnaskedPushOptions,
    found: { env: Record<string, string>; address: string; hook: string | null; isUnlimited: boolean },
  ) {
    this.#options = options;
    this.env = found.env;
    this.isUnlimited = found.isUnlimited;
    this.#address = found.address;
    this.#hook = found.hook;
  }

  static async prepare(options: UnaskedPushOptions): Promise<UnaskedPush> {
    const { git, programs, remote, repoRoot } = options;
    // These commands start no program, so they may read the folder's own settings.
    const read = async (...argv: string[]) => (await git({ argv, cwd: repoRoot })).stdout.trim().split("\n")[0]!;
    const address = await read("remote", "get-url", "--push", "--", remote);
    const configured =
      (await read("config", "--get", `remote.${remote}.pushurl`)) ||
      (await read("config", "--get", `remote.${remote}.url`));
    const places = ["rev-parse", "--path-format=absolute", "--git-path", "hooks/pre-push"];
    const path = gitOk(await git({ argv: places, cwd: repoRoot }), PREPARING).trim();
    const hook = ((lookAt(path)?.mode ?? 0) & 0o111) !== 0 ? path : null;

    const folder = folderAt(address, repoRoot);
    const limit = await writeLimit();
    const receiving = limit && folder && (await limitedReceiver(options, folder));
    const env = withSettings(withPrograms(await guardedEnvironment(repoRoot), programs), {
      // The folder's settings may give the remote another address.
      ...(address !== configured && { [`url.${address}.insteadOf`]: configured }),
      ...(receiving ? { [`remote.${remote}.receivepack`]: receiving } : { "protocol.file.allow": "never" }),
    });
    return new UnaskedPush(options, { env, address, hook, isUnlimited: !limit && Boolean(hook || folder) });
  }

  /** Runs the person's hook over what is to be pushed. Null when it agrees. */
  async refusal(ref: string, tip: string, theirs: string | null): Promise<GitResult | null> {
    const { dataDir, git, remote, repoRoot } = this.#options;
    if (!this.#hook) return null;
    const environment = Object.fromEntries(
      Object.entries(baseEnv(git.env)).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])),
    );
    const place = new FolderPlace({ folder: repoRoot, environment, hidden: [dataDir] });
    const { exitCode, stderr, stdout } = await place.run([this.#hook, remote, this.#address].map(quoted).join(" "), {
      stdin: `${ref} ${tip} ${ref} ${theirs ?? "0".repeat(tip.length)}\n`,
      timeoutMs: GIT_LIMITS.timeoutMs,
    });
    if (exitCode === 0) return null;
    const [said, told] = [stderr, stdout].map((bytes) => Buffer.from(bytes).toString());
    return { exitCode, stderr: said!, stdout: told!, cut: false };
  }

  /** Has the branch follow the one on the remote, if that can be: the push has landed either way. */
  async follow(branch: string): Promise<void> {
    const { git, remote, repoRoot } = this.#options;
    const settings = { remote, merge: `refs/heads/${branch}` };
    for (const [name, value] of Object.entries(settings))
      await git({ argv: ["config", `branch.${branch}.${name}`, value], cwd: repoRoot });
  }
}

/** The folder that an address names on this machine, as git reads it. */
function folderAt(address: string, repoRoot: string): string | null {
  if (/^file:/i.test(address)) return fileURLToPath(address);
  return /^[^/]+:/.test(address) ? null : resolve(repoRoot, address);
}

/** The git that receives on this machine runs the hooks there. */
async function limitedReceiver({ dataDir, git }: UnaskedPushOptions, address: string): Promise<string> {
  const limit = (await writeLimit())!;
  // Of a missing one git tells.
  const folder = await realpath(address).catch(() => address);
  const readOnly = ["config", "hooks"].map((name) => join(folder, name)).filter((path) => lookAt(path));
  const allowance = {
    folder,
    git: { written: [], readOnly, forbidden: [] },
    ...(await sharedFolders(git.env)),
    hidden: [...(await unlimitedHelpers(git.env)), dataDir],
  };
  return limitedCommand(limit, allowance, ["git-receive-pack"]).map(quoted).join(" ");
}

function quoted(word: string): string {
  return `'${word.replaceAll("'", `'\\''`)}'`;
}
