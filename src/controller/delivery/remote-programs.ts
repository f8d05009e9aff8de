import { hash } from "node:crypto";
import type { Settings } from "../storage/settings.ts";
import { withSettings } from "../workspace/git/guarded-repository.ts";
import type { GitSetting } from "../workspace/git/repository-settings.ts";
import type { GitWriter } from "./git-writer.ts";

/** The settings by which Git starts a program to reach a remote. */
const PROGRAMS = new RegExp(
  `^(?:${[
    String.raw`core\.(?:sshcommand|askpass|gitproxy)|credential\.(?:.+\.)?helper`,
    String.raw`remote\..+\.(?:vcs|receivepack)|protocol\..*allow`,
    String.raw`lfs\.(?:standalonetransferagent|customtransfer\..+|extension\..+)`,
  ].join("|")})$`,
  "s",
);
/** The same where pushes are signed. */
const SIGNERS = /^gpg\.(?:(?:.+\.)?program|ssh\.defaultkeycommand)$/s;
const MOST_NAMED = 2_000;
const TOLD = "This repository’s own settings have Git start a program when it pushes";

/**
 * Programs that a repository's own settings name for reaching its remotes. Many people have a second account's key there, but whoever
 * made the folder may have written them, too: they start once the person has seen exactly them.
 */
export class RemotePrograms {
  readonly #settings: Pick<Settings, "get" | "set">;
  /** What the person was told of since the start. */
  readonly #told = new Set<string>();

  constructor(settings: Pick<Settings, "get" | "set">) {
    this.#settings = settings;
  }

  /** What the repository names, if the person has allowed just that. */
  async allowed(git: GitWriter, repoRoot: string, signal?: AbortSignal): Promise<GitSetting[]> {
    const named = await namedPrograms(git, repoRoot, signal);
    return this.#settings.get(keyOf(repoRoot, named)) === true ? named : [];
  }

  /**
   * A sentence about what the repository names, for the person; null once they were told and push again, which `isPressed`
   * tells from what follows a commit.
   */
  async toTell(git: GitWriter, repoRoot: string, isPressed: boolean): Promise<string | null> {
    const named = await namedPrograms(git, repoRoot);
    const key = keyOf(repoRoot, named);
    if (named.length === 0 || this.#settings.get(key) === true) return null;
    const list = named.map(({ name, value }) => `${name} = ${value ?? ""}`).join("; ");
    // Nothing may hide behind blanks, invisible characters or a cut.
    const shown = list.replaceAll(/[\s\p{C}]+/gu, " ");
    if (shown.length > MOST_NAMED)
      return `${TOLD}, and are too long to show. Read them with “git config --list --local”. If you know them, push from a terminal.`;
    if (isPressed && this.#told.has(key)) {
      this.#settings.set(key, true);
      return null;
    }
    if (isPressed) this.#told.add(key);
    return `${TOLD}: ${shown}. If you know it, push again.`;
  }
}

/** Lets Git start these programs in an environment that keeps it from all that the repository names. */
export function withPrograms(env: Record<string, string>, programs: readonly GitSetting[]): Record<string, string> {
  // One by one, since a name can stand there more than once.
  return programs.reduce((env, { name, value }) => withSettings(env, { [name]: value ?? "true" }), env);
}

async function namedPrograms(git: GitWriter, repoRoot: string, signal?: AbortSignal): Promise<GitSetting[]> {
  const { exitCode, stdout } = await git({
    argv: ["config", "--list", "--null", "--show-scope"],
    cwd: repoRoot,
    whole: true,
    ...(signal && { signal }),
  });
  if (exitCode !== 0) return [];
  const parts = stdout.split("\0");
  const isSigned = parts.some((part) => part.startsWith("push.gpgsign"));
  const named: GitSetting[] = [];
  for (let index = 0; index + 1 < parts.length; index += 2) {
    const [, name = "", value = null] = /^([^\n]*)(?:\n(.*))?$/s.exec(parts[index + 1]!) ?? [];
    const isProgram = PROGRAMS.test(name) || (isSigned && SIGNERS.test(name));
    if (isProgram && /^(?:local|worktree)$/.test(parts[index]!)) named.push({ name, value });
  }
  return named;
}

function keyOf(repoRoot: string, named: readonly GitSetting[]): string {
  return `git.push-programs:${hash("sha256", JSON.stringify([repoRoot, named]))}`;
}
