import { hash } from "node:crypto";
import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { devNull } from "node:os";
import { join, resolve } from "node:path";
import { isMissing } from "../../base/paths.ts";
import type { GitData } from "./git-data.ts";
import { assertOrdinary, findGitData, isSameFolder, NoOwnGitData } from "./git-data.ts";
import { gitScratch } from "./git-scratch.ts";
import type { GitSetting } from "./repository-settings.ts";
import { fromFolder, fromPerson, isOn, parseSettings, settingsFile } from "./repository-settings.ts";
import { GIT_FAILED, readWithGit } from "./run-git.ts";

/** What git gets to see of a repository that is not ours: its data, beside settings that we wrote. */
type GuardedRepository = {
  data: GitData;
  /** The settings of the folder that do no harm. The person's own ones count beside them. */
  settings: string;
  /** The same with those of the person's that matter where no program may start at all. */
  inspectionSettings: string;
  /** Whether the folder names programs that change what its files hold. */
  namesFilters: boolean;
};

type Environment = Record<string, string>;

const BARE = "Bare repositories have no checkout files. Choose a working checkout.";

/** The person's own settings can change. */
const KNOWN_FOR_MS = 60_000;
const TIMEOUT_MS = 10_000;
const LARGEST_SETTINGS = 1_048_576;

/** Stand over all settings, also those of the person's which would let a folder or another repository name programs. */
const FORCED_SETTINGS = {
  "core.hooksPath": devNull,
  "core.fsmonitor": "false",
  // Git would start another one in each repository whose objects this one borrows, with the settings there.
  "core.alternateRefsCommand": "true",
  "submodule.recurse": "false",
  "fetch.recurseSubmodules": "false",
  // It could take what only another checkout uses for garbage.
  "gc.auto": "0",
  "maintenance.auto": "false",
  "protocol.ext.allow": "never",
  "protocol.fd.allow": "never",
  "protocol.file.allow": "always",
};

/** Keeps git from starting any program that a folder names. Those that the person's own settings name still start. */
export const NO_FOLDER_PROGRAMS: Environment = withSettings(
  // Only protocols that the person allowed, besides the usual ones: each other one is a program.
  { GIT_PROTOCOL_FROM_USER: "0" },
  FORCED_SETTINGS,
);

/** Adds settings to an environment, over those that it has. */
export function withSettings(env: Environment, settings: Record<string, string>): Environment {
  const first = Number(env["GIT_CONFIG_COUNT"] ?? 0);
  const added = Object.entries(settings).flatMap(([name, value], index) => [
    [`GIT_CONFIG_KEY_${first + index}`, name],
    [`GIT_CONFIG_VALUE_${first + index}`, value],
  ]);
  const count = String(first + Object.keys(settings).length);
  return { ...env, ...Object.fromEntries(added), GIT_CONFIG_COUNT: count };
}

/** Keeps git from starting any program at all, and from writing to a repository. */
export const NO_PROGRAMS: Environment = {
  ...NO_FOLDER_PROGRAMS,
  GIT_CONFIG_NOSYSTEM: "1",
  GIT_CONFIG_GLOBAL: devNull,
  GIT_OPTIONAL_LOCKS: "0",
  // A partial clone would fetch what it lacks.
  GIT_ALLOW_PROTOCOL: "",
};

/**
 * The environment in which git works in a folder without starting a program that the folder names, whatever its settings
 * say by now. Those of the person's own settings start: to sign in, to reach a remote, to make large files whole.
 */
export async function guardedEnvironment(folder: string): Promise<Environment> {
  const { data, settings } = await guardedRepository(folder);
  // An agent may be at work there, and through a link git would write elsewhere.
  assertOrdinary(data);
  return { ...NO_FOLDER_PROGRAMS, ...placesOf(data, settings), GIT_REFLOG_ACTION: "tarnwick" };
}

/** The environment in which git only looks at a folder. */
export async function inspectionEnvironment(folder: string): Promise<Environment> {
  const { data, inspectionSettings } = await guardedRepository(folder);
  return { ...NO_PROGRAMS, ...placesOf(data, inspectionSettings) };
}

/** Where the checkout to which a folder belongs keeps its Git data. */
export async function gitDataOf(folder: string): Promise<GitData> {
  return (await guardedRepository(folder)).data;
}

/** Whether the settings of a folder's repository name filters, which are never started there. */
export async function namesFilters(folder: string): Promise<boolean> {
  return (await guardedRepository(folder)).namesFilters;
}

type Known = { text: string; at: number; repository: Promise<GuardedRepository> };
const known = new Map<string, Known>();

/** Fails with `NoOwnGitData` when the folder belongs to no checkout. */
async function guardedRepository(folder: string): Promise<GuardedRepository> {
  const data = findGitData(folder);
  if (!data) throw new NoOwnGitData(GIT_FAILED);
  const text = readSettings(join(data.commonDir, "config")) + readSettings(join(data.gitDir, "config.worktree"));
  const key = `${data.root}\0${data.gitDir}`;
  const earlier = known.get(key);
  if (earlier?.text === text && performance.now() - earlier.at < KNOWN_FOR_MS) return earlier.repository;
  for (const [key, { at }] of known) if (performance.now() - at >= KNOWN_FOR_MS) known.delete(key);
  const repository = guard(data, text);
  known.set(key, { text, at: performance.now(), repository });
  repository.catch(() => known.delete(key));
  return repository;
}

async function guard(data: GitData, text: string): Promise<GuardedRepository> {
  assertOrdinary(data);
  // Not from its file, of which git would also read what it includes.
  const list = ["config", "--no-includes", "--file", "-", "-z", "--list"];
  const limits = { cwd: gitScratch(), timeoutMs: TIMEOUT_MS };
  const all = parseSettings(
    await readWithGit({ ...limits, argv: list, input: text, env: { ...NO_PROGRAMS, GIT_DIR: devNull } }),
  );
  assertOwnCheckout(data, all);
  const own = fromFolder(all);
  const settings = settingsFile(own);

  const env = { ...NO_FOLDER_PROGRAMS, ...placesOf(data, settings) };
  const persons = await readWithGit({ ...limits, argv: ["config", "-z", "--list"], env });
  return {
    data,
    settings,
    inspectionSettings: settingsFile([...fromPerson(parseSettings(persons)), ...own]),
    namesFilters: all.some(({ name }) => name.startsWith("filter.")),
  };
}

/** Empty when there is no such file. */
function readSettings(path: string): string {
  let file: number;
  try {
    // Without waiting for the other end of a pipe.
    file = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK);
  } catch (error) {
    if (isMissing(error)) return "";
    throw error;
  }
  try {
    const stat = fstatSync(file);
    if (!stat.isFile() || stat.size > LARGEST_SETTINGS) throw new NoOwnGitData();
    return `${readFileSync(file, "utf8")}\n`;
  } finally {
    closeSync(file);
  }
}

function assertOwnCheckout({ root, gitDir, commonDir }: GitData, settings: readonly GitSetting[]): void {
  // The data of a linked checkout was seen to name it.
  if (gitDir !== commonDir) return;
  if (isOn(settings, "core.bare")) throw new NoOwnGitData(BARE);
  const checkout = settings.findLast(({ name }) => name === "core.worktree")?.value;
  if (checkout && !isSameFolder(resolve(gitDir, checkout), root)) throw new NoOwnGitData();
  if (!checkout && gitDir !== join(root, ".git"))
    throw new NoOwnGitData(
      `This folder’s Git data lies in ${gitDir}, which doesn’t name this folder. If it belongs here, run git config core.worktree "$PWD" in this folder, then try again.`,
    );
}

/** What stands in the shared Git data of a repository, besides its settings and its hooks. */
const SHARED_PARTS = ["HEAD", "info", "logs", "objects", "packed-refs", "refs", "reftable", "shallow", "worktrees"];

/** Puts settings of ours in the place of the repository's own. */
function placesOf({ root, gitDir, commonDir }: GitData, settings: string): Environment {
  const folder = join(gitScratch(), hash("sha256", `${commonDir}\0${settings}`));
  mkdirSync(folder, { recursive: true });
  for (const part of SHARED_PARTS) linkUnlessThere(join(commonDir, part), join(folder, part));
  const file = join(folder, "config");
  if (!existsSync(file)) writeFileSync(file, settings);
  return { GIT_DIR: gitDir, GIT_COMMON_DIR: folder, GIT_WORK_TREE: root };
}

function linkUnlessThere(target: string, path: string): void {
  try {
    symlinkSync(target, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
}
