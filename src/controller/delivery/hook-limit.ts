import { copyFile, mkdir, realpath, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { unlimitedHelpers } from "#lib/agent-engines/engine/place-hidden.ts";
import { limitedCommand, sharedFolders, writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import type { Identity } from "#lib/auth/commit-identity.ts";
import { commitIdentityEnv } from "#lib/auth/commit-identity.ts";
import { contains, lookAt } from "../base/paths.ts";
import { records } from "../workspace/git/git-files.ts";
import type { GitCall, GitResult } from "../workspace/git/git-runner.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { GitWriter } from "./git-writer.ts";
import { guardedWriter } from "./guarded-writer.ts";
import { HookReach } from "./hook-reach.ts";
import type { HookSettings } from "./hook-settings.ts";
import { bringLargeFiles } from "./large-files.ts";

/** What limits git, and all that it starts, in a checkout. */
export type CheckoutLimit = {
  /** The command that starts git. */
  readonly within: readonly string[];
  readonly env: Record<string, string>;
};

/** A checkout of the person's repository in a folder of ours. */
type Checkout = {
  readonly path: string;
  readonly scratchRoot: string;
  readonly commonDir: string;
  readonly objectsPath: string;
  readonly hooksPath: string;
  readonly isUnasked: boolean;
  readonly shown: readonly string[];
  readonly settings: HookSettings;
  /** What git can do there, once it is limited. */
  limit: CheckoutLimit | null;
  call(argv: readonly string[], call?: Pick<GitCall, "input">): GitCall;
};

type HookedCheckout = {
  git: GitWriter;
  /** The person's repository. */
  repoRoot: string;
  checkout: Checkout;
};

/** Why the application leaves it to the person to run their hooks, and what then helps is said by whoever refuses. */
export const UNLIMITED_HOOKS =
  "Your repository’s hooks or filters would run over an agent’s work here with all your rights, since this computer has no program that keeps them from writing elsewhere (Bubblewrap is one).";

const PREPARING = "Preparing the hooks";
const TAKING_OVER = "Taking over the commit";

/** What the hooks may look up beside the settings and the branches. Without its checksum, Lefthook renews the hooks. */
const COPIED = ["info/exclude", "info/attributes", "info/lefthook.checksum", "shallow"];

/** Whether programs of the repository's would change what is committed without a limit. */
export async function hasUnlimited({
  git,
  repoRoot,
  hasHooks,
}: Pick<HookedCheckout, "git" | "repoRoot"> & { hasHooks: boolean }): Promise<boolean> {
  if (await writeLimit()) return false;
  return hasHooks || (await hasOwnFilters(git, repoRoot));
}

/** Whether the repository names programs that change what its files hold. */
export async function hasOwnFilters(git: GitWriter, repoRoot: string): Promise<boolean> {
  const filters = ["config", "--show-scope", "--name-only", "--get-regexp", String.raw`^(filter|merge)\..+\.`];
  return /^(?:local|worktree)\t/m.test((await git({ argv: filters, cwd: repoRoot })).stdout);
}

/**
 * Keeps the hooks and filters that run in a checkout from writing elsewhere: its files are an agent's, and so may be the
 * scripts and settings that a hook goes by. Where nobody has looked at the work yet, they reach and read only what they
 * need, too. From here on git itself runs there under the same limit, since a hook can change what git works with: through
 * a link in the place of the message, git would write that anywhere. Where the machine has no limit, all stays as it is.
 */
export async function limitPrograms({ git, repoRoot, checkout }: HookedCheckout): Promise<void> {
  const limit = await writeLimit();
  if (!limit || checkout.limit) return;
  const { commonDir, hooksPath, isUnasked, objectsPath, path: folder, scratchRoot } = checkout;
  const helpers = await unlimitedHelpers(git.env);
  const dataDir = dirname(scratchRoot);
  if (isUnasked) {
    await standAlone({ git: guardedWriter(git, repoRoot), repoRoot, checkout }, checkout.settings.text);
    const places = { folder, repoRoot, commonDir, objectsPath, hooksPath, dataDir };
    checkout.limit = await HookReach.open({ ...places, git, hidden: helpers, limit, settings: checkout.settings });
    return;
  }

  const settings = await includedSettings({ git, repoRoot, checkout });
  await standAlone({ git, repoRoot, checkout }, settings);
  const persons = await Promise.all([repoRoot, commonDir, hooksPath].map((path) => realpath(path).catch(() => path)));
  const shared = await sharedFolders(git.env);
  checkout.limit = {
    get within() {
      // A repository may be the person's whole home folder, where nothing else can be written anyway.
      const others = checkout.shown.filter((path) => !persons.some((one) => contains(one, path)));
      const readOnly = [...persons, ...others].filter((path) => lookAt(path) && !contains(path, folder));
      const access = { written: [], readOnly, forbidden: [] };
      return limitedCommand(limit, { folder, git: access, ...shared, hidden: [...helpers, dataDir] }, []);
    },
    env: {},
  };
}

/** The repository's own settings, as a file that takes them in. */
async function includedSettings({ git, repoRoot, checkout }: HookedCheckout): Promise<string> {
  const settings = join(checkout.commonDir, "config");
  // Git looks for these in the first file alone.
  const format = [
    "config",
    "--null",
    "--file",
    settings,
    "--get-regexp",
    String.raw`^(core\.repositoryformatversion|extensions\.)`,
  ];
  const lines = Array.from(records((await git({ argv: format, cwd: repoRoot })).stdout), (record) => {
    const [, section, name, value] = /^([^.]+)\.([^\n]+)\n?(.*)$/s.exec(record)!;
    return `[${section}]\n\t${name} = ${JSON.stringify(value)}\n`;
  });
  return `${lines.join("")}[include]\n\tpath = ${JSON.stringify(settings)}\n`;
}

/**
 * Makes the checkout a repository of its own, so that hooks can stage files and put changes aside as they are used to. It
 * only reads the person's.
 */
async function standAlone({ git, repoRoot, checkout }: HookedCheckout, settings: string): Promise<void> {
  const { commonDir } = checkout;
  const gitDir = join(checkout.path, ".git");
  const refs = ["for-each-ref", "--format=%(objectname) %(refname)"];
  const branches = gitOk(await git({ argv: refs, cwd: repoRoot, whole: true }), PREPARING);
  for (const folder of ["info", "objects/info", "refs"]) await mkdir(join(gitDir, folder), { recursive: true });
  await writeFile(join(gitDir, "config"), `${settings}[core]\n\tbare = false\n`);
  await writeFile(join(gitDir, "packed-refs"), branches);
  await writeFile(join(gitDir, "objects/info/alternates"), `${checkout.objectsPath}\n`);
  // A link there could lead to any file of the person's.
  for (const name of COPIED)
    if (lookAt(join(commonDir, name))?.isFile()) await copyFile(join(commonDir, name), join(gitDir, name));
  await rm(join(gitDir, "commondir"));
}

type TakenCommit = HookedCheckout & {
  /** The commits that it builds on. */
  known: readonly string[];
  identity: Identity;
};

/** Takes the checkout's newest commit over into the person's repository, and answers its id as Git does. */
export async function takeCommit({ git, repoRoot, checkout, known, identity }: TakenCommit): Promise<GitResult> {
  const sha = gitOk(await git(checkout.call(["rev-parse", "HEAD"])), TAKING_OVER).trim();
  if (!/^[0-9a-f]{40,64}$/.test(sha)) throw new Error("The hooks left no commit.");
  if (checkout.limit) await takeObjects({ git, repoRoot, checkout, known, sha });
  return sign({ git: guardedWriter(git, repoRoot), repoRoot, sha, identity });
}

/** The checkout keeps the objects of its commits to itself when it stands alone. */
async function takeObjects({
  git,
  repoRoot,
  checkout,
  known,
  sha,
}: Omit<TakenCommit, "identity"> & { sha: string }): Promise<void> {
  const input = `${[sha, ...known.map((id) => `^${id}`)].join("\n")}\n`;
  const pack = `${checkout.path}.pack`;
  // It is taken apart at once, so that no time goes into making it small.
  const packing = checkout.call(
    ["pack-objects", "--revs", "--local", "--window=0", "--compression=1", "--stdout", "--quiet"],
    { input },
  );
  await git.toFile(packing, pack, TAKING_OVER);
  try {
    // It works out by itself what each object is called. The pack may be larger than memory.
    const within = ["/bin/sh", "-c", 'pack=$1; shift; exec "$@" <"$pack"', "sh", pack];
    gitOk(await git({ argv: ["unpack-objects", "-q"], cwd: repoRoot, within }), TAKING_OVER);
  } finally {
    await rm(pack, { force: true });
  }
  const isWhole = ["rev-list", "--objects", "--quiet", sha, "--not", ...known];
  gitOk(await git({ argv: isWhole, cwd: repoRoot }), TAKING_OVER);
  await bringLargeFiles(join(checkout.path, ".git"), checkout.commonDir);
}

/**
 * Signs where the person wants that: in their own folder, on which the key may depend. The keys and their keepers lie beyond
 * the limit, so no program signs that the repository names.
 */
async function sign({
  git,
  repoRoot,
  sha,
  identity,
}: Pick<TakenCommit, "git" | "repoRoot" | "identity"> & { sha: string }) {
  const asked = await git({ argv: ["config", "--type=bool", "--get", "commit.gpgSign"], cwd: repoRoot });
  const unsigned = { ...asked, exitCode: 0, stdout: sha };
  if (asked.stdout.trim() !== "true") return unsigned;
  const commit = gitOk(await git({ argv: ["cat-file", "commit", sha], cwd: repoRoot, whole: true }), TAKING_OVER);
  const end = commit.indexOf("\n\n");
  const parents = Array.from(commit.slice(0, end).matchAll(/^parent (.+)$/gm), ([, parent]) => ["-p", parent!]);
  return git({
    argv: ["commit-tree", "-S", ...parents.flat(), `${sha}^{tree}`],
    cwd: repoRoot,
    env: commitIdentityEnv(identity),
    input: commit.slice(end + 2),
  });
}
