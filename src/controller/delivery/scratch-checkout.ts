import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { mkdir, open, readdir, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import { lookAt } from "../base/paths.ts";
import type { GitCall } from "../workspace/git/git-runner.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { guardedEnvironment } from "../workspace/git/guarded-repository.ts";
import type { GitWriter } from "./git-writer.ts";
import type { CheckoutLimit } from "./hook-limit.ts";
import { limitPrograms } from "./hook-limit.ts";
import { HookReach } from "./hook-reach.ts";
import type { HookSettings } from "./hook-settings.ts";
import { readHookSettings } from "./hook-settings.ts";
import { UNFINISHED } from "./unfinished.ts";

const SETTINGS = {
  // These would go on in a folder that is about to go.
  "core.fsmonitor": "false",
  "gc.auto": "0",
  "maintenance.auto": "false",
  // These are about the person's own checkout.
  "core.sparseCheckout": "false",
  "submodule.recurse": "false",
  "rerere.enabled": "false",
  // As many as there are processors.
  "checkout.workers": "0",
};

/** Git-crypt keeps its keys there, in the Git data. */
const KEYS = "git-crypt";

const APPEND_ORDINARY = constants.O_WRONLY | constants.O_APPEND | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/** Pnpm would find packages elsewhere than it put them, and install all again. */
const HOOK_VARIABLES = { pnpm_config_verify_deps_before_run: "false" };

type FoundRepository = Pick<ScratchCheckout, "commonDir" | "hooksPath" | "settings">;

export type ScratchCheckoutOptions = {
  git: GitWriter;
  /** The person's repository. */
  repoRoot: string;
  /** The folder of ours that holds such checkouts, links resolved. */
  scratchRoot: string;
  /** What is checked out. */
  commit: string;
  /** What this is for, as a failure begins. */
  what: string;
  /** The application does this by itself, so that no program of the repository's gets to run with all the person's rights. */
  unasked?: boolean | undefined;
};

export type ScratchCall = Pick<GitCall, "env" | "input" | "signal" | "whole"> & {
  /** Runs the person's own hooks, if the command has any. */
  hooks?: boolean;
};

/**
 * A checkout of the person's repository in a folder of ours, where commits and merges are made. The repository does not
 * know of it and gets nothing but new objects, so whatever ends halfway leaves it as it was.
 */
export class ScratchCheckout implements AsyncDisposable {
  readonly path: string;
  /** The folder of ours that holds it. */
  readonly scratchRoot: string;
  /** The Git data of the person's repository. */
  readonly commonDir: string;
  /** Where the repository keeps its objects. */
  readonly objectsPath: string;
  /** The folder with the person's own hooks. */
  readonly hooksPath: string;
  /** Its files are there, not only the index. */
  isFilled = false;
  /** The person did not ask for what is made here. */
  readonly isUnasked: boolean;
  /** What git can do here, once hooks may have changed what it works with. */
  limit: CheckoutLimit | null = null;
  /** Folders elsewhere that the hooks read. */
  readonly shown: string[] = [];
  readonly settings: HookSettings;
  /** Git sees other settings than the repository's. */
  #isGuarded = false;

  private constructor({ scratchRoot, unasked = false }: ScratchCheckoutOptions, found: FoundRepository) {
    this.path = join(scratchRoot, `checkout-${randomUUID()}`);
    this.scratchRoot = scratchRoot;
    this.commonDir = found.commonDir;
    this.objectsPath = join(found.commonDir, "objects");
    this.hooksPath = found.hooksPath;
    this.settings = found.settings;
    this.isUnasked = unasked;
  }

  /** At first only Git's index has the commit's files. */
  static async open(options: ScratchCheckoutOptions): Promise<ScratchCheckout> {
    const { git, repoRoot, commit, what, unasked } = options;
    // The person's own hooks: those that the commit holds may be an agent's.
    const places = ["rev-parse", "--path-format=absolute", "--git-common-dir", "--git-path", "hooks"];
    const [commonDir, hooksPath] = gitOk(await git({ argv: places, cwd: repoRoot }), what).split("\n") as [
      string,
      string,
    ];
    const settings = await readHookSettings({ git, repoRoot, commonDir });
    const checkout = new ScratchCheckout(options, { commonDir, hooksPath, settings });
    try {
      const gitDir = join(checkout.path, ".git");
      // Some repositories keep their refs in there.
      await mkdir(join(gitDir, "reftable"), { recursive: true, mode: 0o700 });
      await writeFile(join(gitDir, "commondir"), `${commonDir}\n`);
      await writeFile(join(gitDir, "HEAD"), "ref: refs/heads/.invalid\n");
      await writeFile(checkout.#ignoreRules, settings.ignoreRules);
      await symlink(checkout.keysPath, join(gitDir, KEYS));
      if (unasked) {
        await limitPrograms({ git, repoRoot, checkout });
        if (!checkout.limit) await checkout.#withoutPrograms(repoRoot);
      }
      gitOk(await git(checkout.call(["update-ref", "--no-deref", "HEAD", commit])), what);
      gitOk(await git(checkout.call(["read-tree", "HEAD"])), what);
      return checkout;
    } catch (error) {
      await checkout[Symbol.asyncDispose]();
      throw error;
    }
  }

  /** Has git see no settings of the repository's that name programs. */
  async #withoutPrograms(repoRoot: string): Promise<void> {
    const { GIT_COMMON_DIR } = await guardedEnvironment(repoRoot);
    await writeFile(join(this.path, ".git/commondir"), `${GIT_COMMON_DIR}\n`);
    this.#isGuarded = true;
  }

  /** What runs a git command here. */
  call(argv: readonly string[], { env, hooks = false, ...call }: ScratchCall = {}): GitCall {
    const settings = {
      ...SETTINGS,
      "core.hooksPath": hooks ? this.hooksPath : devNull,
      // The person's own may depend on the folder.
      "core.excludesFile": this.#ignoreRules,
      // Whoever takes the commit over signs it.
      "commit.gpgSign": "false",
      // Git LFS would keep large contents beside the settings.
      ...(this.#isGuarded && { "lfs.storage": join(this.commonDir, "lfs") }),
    };
    const options = Object.entries(settings).flatMap(([name, value]) => ["-c", `${name}=${value}`]);
    const { env: limitEnv, within } = this.limit ?? {};
    return {
      ...call,
      argv: [...options, ...argv],
      cwd: this.path,
      within,
      env: { ...HOOK_VARIABLES, ...limitEnv, ...env },
    };
  }

  /** Where filters find the keys of the person's repository. */
  get keysPath(): string {
    return join(this.commonDir, KEYS);
  }

  get #ignoreRules(): string {
    return join(this.path, ".git/ignore-rules");
  }

  /** Keeps files that lie here only for the hooks out of commits. */
  async ignore(paths: readonly string[]): Promise<void> {
    const rules = paths.map((path) => `/${path.replace(/[\\*?[\] ]/g, String.raw`\$&`)}\n`);
    // A filter that ran here may have put a link there, to any file of the person's.
    await using file = await open(this.#ignoreRules, APPEND_ORDINARY);
    await file.writeFile(`\n${rules.join("")}`);
  }

  /** Lets the hooks read folders that lie in the person's repository, or in another `root`. */
  async show(paths: readonly string[], root?: string): Promise<void> {
    this.shown.push(...paths);
    if (this.limit instanceof HookReach) await this.limit.show(paths, root);
  }

  /** Git passes over those that cannot be run. */
  hasHook(name: string): boolean {
    return ((lookAt(join(this.hooksPath, name))?.mode ?? 0) & 0o111) !== 0;
  }

  /** Writes the commit's files. Large ones stay pointers to their content. */
  async fill(git: GitWriter, what: string): Promise<void> {
    const call = this.call(["read-tree", "--reset", "-u", "HEAD"], { env: { GIT_LFS_SKIP_SMUDGE: "1" } });
    gitOk(await git(call), what);
    this.isFilled = true;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await remove(this.path);
    if (this.limit instanceof HookReach) await remove(this.limit.temporary);
  }
}

/** The folder for checkouts in the application's data, links resolved. */
export async function scratchFolder(dataDirectory: string): Promise<string> {
  const path = join(dataDirectory, "delivery");
  await mkdir(path, { recursive: true, mode: 0o700 });
  return realpath(path);
}

/** The same for the first one to use it, who removes the checkouts that a killed process left. */
export async function openScratch(dataDirectory: string): Promise<string> {
  const path = await scratchFolder(dataDirectory);
  for (const name of await readdir(path)) if (!name.startsWith(UNFINISHED)) await remove(join(path, name));
  return path;
}

/** A program that a hook started may still write there. What it leaves goes at the next start. */
async function remove(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
}
