import { readFile, realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { contains } from "../base/paths.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { GitSetting } from "../workspace/git/repository-settings.ts";
import { settingsFile } from "../workspace/git/repository-settings.ts";
import type { GitWriter } from "./git-writer.ts";

/** What a checkout gets of the person's Git settings, some of which depend on the folder. */
export type HookSettings = {
  /** A settings file without logins. */
  text: string;
  values: readonly string[];
  /** The ignore rules that count in more than this repository. */
  ignoreRules: string;
  /** The file with such attributes, and the folder with such hooks. */
  folders: readonly string[];
};

/** Where people keep logins, and what is about another folder than the checkout. */
const LEFT_OUT = new RegExp(
  [
    String.raw`^(?:remote|url|http|credential|branch|submodule|include|includeif|safe)\.`,
    String.raw`^core\.(?:worktree|bare|sshcommand|askpass|excludesfile)$`,
    "(?:token|secret|passw(?:or)?d|pass|key|header)$",
  ].join("|"),
  "i",
);
const LOGIN = /:\/\/[^/\s]*@/;

type Repository = { git: GitWriter; repoRoot: string; commonDir: string };

/**
 * Reads the person's settings as they count in a repository. Anybody may have written the repository's own, so these can't
 * pass off a private file as one of settings or rules.
 */
export async function readHookSettings({ git, repoRoot, commonDir }: Repository): Promise<HookSettings> {
  const home = await homeOf(git);
  const isOpen = async (path: string) => {
    const real = await realpath(resolve(repoRoot, path)).catch(() => null);
    return real !== null && (!contains(home, real) || [repoRoot, commonDir].some((folder) => contains(folder, real)));
  };
  const argv = ["config", "--list", "--null", "--show-scope", "--show-origin"];
  const parts = gitOk(await git({ argv, cwd: repoRoot, whole: true }), "Reading the settings").split("\0");
  const taken: GitSetting[] = [];
  const settingsDir = git.env["XDG_CONFIG_HOME"] || join(home, ".config");
  const files = new Map([["core.excludesfile", join(settingsDir, "git/ignore")]]);
  const origins = new Map<string, Promise<boolean>>();
  // Each setting has three parts.
  for (let index = 0; index + 2 < parts.length; index += 3) {
    const [scope, origin, setting] = parts.slice(index, index + 3) as [string, string, string];
    const isPersons = scope === "global" || scope === "system";
    if (!isPersons && !origins.has(origin)) origins.set(origin, isOpen(origin.replace(/^file:/, "")));
    if (!isPersons && !(await origins.get(origin))) continue;
    const [, name, value = null] = /^([^\n]*)(?:\n(.*))?$/s.exec(setting)!;
    if (value && /^core\.(?:excludesfile|attributesfile|hookspath)$/.test(name!)) {
      const file = value.replace(/^~(?=\/)/, home);
      if (isPersons || (await isOpen(file))) files.set(name!, resolve(repoRoot, file));
    }
    // The system's are read as ever.
    if (scope !== "system" && !LEFT_OUT.test(name!) && !LOGIN.test(`${name} ${value}`))
      taken.push({ name: name!, value });
  }
  return {
    text: settingsFile(taken),
    values: taken.flatMap(({ value }) => value ?? []),
    ignoreRules: await readFile(files.get("core.excludesfile")!, "utf8").catch(() => ""),
    folders: ["core.attributesfile", "core.hookspath"].flatMap((name) => files.get(name) ?? []),
  };
}

export async function homeOf(git: GitWriter): Promise<string> {
  const home = git.env["HOME"] ?? homedir();
  return realpath(home).catch(() => home);
}
