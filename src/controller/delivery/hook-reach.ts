import { readFileSync, statSync } from "node:fs";
import { mkdtemp, readdir, realpath } from "node:fs/promises";
import { devNull, tmpdir } from "node:os";
import { basename, delimiter, dirname, isAbsolute, join, resolve } from "node:path";
import type { WriteLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { limitedCommand } from "#lib/agent-engines/engine/place-limit.ts";
import { contains, lookAt } from "../base/paths.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { GitWriter } from "./git-writer.ts";
import type { HookSettings } from "./hook-settings.ts";
import { homeOf } from "./hook-settings.ts";

/** Where version managers and package managers install programs, and what these need to start. Below the home folder. */
const TOOLS = [
  ...[".nvm", ".volta", ".asdf", ".tool-versions", ".pyenv", ".nodenv", ".rbenv", ".rvm", ".goenv", ".rustup"],
  ...[".sdkman", ".proto", ".gem/ruby", ".config/husky"],
  ...[".local/bin", ".local/lib", ".local/pipx", "Library/Python"],
  // Beside these two, uv keeps logins.
  ...["pipx", "uv/python", "uv/tools", "mise", "fnm", "pnpm"].map((name) => `.local/share/${name}`),
  ...[".npm", ".cache/pre-commit", ".cache/node", ".cache/deno", ".yarn/berry", ".bun/install/cache"],
  ...[".cargo/registry", ".cargo/git", "go/pkg/mod", ".m2/repository"],
  ".config/git/attributes",
];

/** Variables that hold more than programs need of the person's environment. */
const SECRET_NAME = /TOKEN|SECRET|PASSW|PASSPHRASE|CREDENTIAL|_(?:PAT|AUTH)$/i;
const REMOTE_LOGIN = /:\/\/[^/\s]*@(?!localhost\b|127\.)/;

/** As a failure tells it. */
export const BORROWED = "objects of another repository";

/** What belongs to the programs of a "bin" folder. */
const BESIDE_PROGRAMS = ["lib", "lib64", "libexec", "pyvenv.cfg"];

type ReachOptions = {
  limit: WriteLimit;
  /** The checkout in which the hooks run. */
  folder: string;
  /** The person's repository, its objects and the folder with its hooks. */
  repoRoot: string;
  commonDir: string;
  objectsPath: string;
  hooksPath: string;
  /** The folder with the application's data. */
  dataDir: string;
  /** Programs that run any command without the limit. */
  hidden: readonly string[];
  settings: HookSettings;
  git: GitWriter;
};

/**
 * How far programs reach that run over an agent's work before anybody has looked at it. All that they read may get back to
 * the agent, in the committed files or in what a hook says.
 */
export class HookReach {
  readonly #options: ReachOptions;
  /** The temporary folder of the hooks, which whoever made this removes. */
  readonly temporary: string;
  readonly #closed: readonly string[];
  readonly #hookTexts: readonly string[];
  #shown: readonly string[] = [];

  private constructor(
    options: ReachOptions,
    temporary: string,
    closed: readonly string[],
    hookTexts: readonly string[],
  ) {
    this.#options = options;
    this.temporary = temporary;
    this.#closed = closed;
    this.#hookTexts = hookTexts;
  }

  static async open(options: ReachOptions): Promise<HookReach> {
    const { commonDir, dataDir, git, hooksPath, objectsPath, repoRoot, settings } = options;
    const home = await homeOf(git);
    const closed = outermost(await resolved([home, repoRoot, commonDir, dataDir].filter((path) => lookAt(path))));
    const borrowed = await borrowedObjects(git, repoRoot);
    const isInClosed = (path: string) => closed.some((folder) => contains(folder, path));
    // Whoever made the folder may have named any repository of the person's.
    if (borrowed.some(isInClosed)) throw new Error(`This repository needs ${BORROWED}: ${borrowed.join(", ")}`);

    const hooks = await hooksIn(hooksPath);
    const hookTexts = hooks.map((hook) => readFileSync(hook, "utf8"));
    const named = [...settings.values, ...hookTexts].flatMap(pythonFolders);
    const temporary = await mkdtemp(join(await realpath(tmpdir()), "tarn-hooks-"));
    const reach = new HookReach(options, temporary, closed, hookTexts);
    const ofPerson = [
      ...TOOLS.map((path) => join(home, path)),
      ...[...programFolders(git), ...named].flatMap(withLibraries(home)),
      ...(await linkedPrograms(programFolders(git).filter(isInClosed))),
      ...settings.folders,
      // One of them may be a link, and Git passes over a hook that leads nowhere.
      ...hooks,
    ];
    reach.#add([...ofPerson, ...(await resolved(ofPerson))]);
    // Husky generates the hooks in a folder that lies beside the person's own ones.
    const husky = basename(dirname(hooksPath)) === ".husky" ? [dirname(hooksPath)] : [];
    await reach.show([objectsPath, hooksPath, ...husky]);
    return reach;
  }

  /** The command that limits what git can do. */
  get within(): string[] {
    const { folder, hidden, limit } = this.#options;
    const [closed, shown] = [this.#closed, this.#shown];
    return limitedCommand(limit, { folder, scratch: this.temporary, closed, shown, hidden }, []);
  }

  get env(): Record<string, string> {
    const variables = Object.entries(this.#options.git.env);
    const logins = variables.filter(([name, value]) => SECRET_NAME.test(name) || REMOTE_LOGIN.test(value ?? ""));
    // Bubblewrap lays the temporary folder over the system's.
    const temporary = this.#options.limit === "bwrap" ? "/tmp" : this.temporary;
    return {
      ...Object.fromEntries(logins.map(([name]) => [name, ""])),
      TMPDIR: temporary,
      GOCACHE: join(temporary, "go-build"),
      // The checkout has what counts of the person's settings.
      GIT_CONFIG_GLOBAL: devNull,
      // It would try for over a minute.
      npm_config_offline: "true",
    };
  }

  /** Lets programs read folders that lie in the repository, or in another `root`. A link there may lead anywhere. */
  async show(paths: readonly string[], root?: string): Promise<void> {
    const { commonDir, repoRoot } = this.#options;
    const roots = await resolved(root === undefined ? [repoRoot, commonDir] : [root]);
    this.#add((await resolved(paths)).filter((path) => roots.some((root) => contains(root, path))));
  }

  /** A folder that holds closed ones stays closed itself. */
  #add(paths: readonly string[]): void {
    const all = [...paths.filter((path) => lookAt(path)), ...this.#shown];
    this.#shown = outermost(all.filter((path) => !this.#closed.some((closed) => contains(path, closed))));
  }

  /** Whether a path is there for the person, but not for the programs. */
  isClosed(path: string): boolean {
    const isIn = (folder: string) => contains(folder, path);
    const isOpen = [this.#options.folder, this.temporary, ...this.#shown].some(isIn);
    // Bubblewrap lays the temporary folder over the system's.
    const closed = this.#options.limit === "bwrap" ? [...this.#closed, "/tmp"] : this.#closed;
    return !isOpen && closed.some(isIn) && lookAt(path) !== null;
  }

  /** Whether a text names a path that is closed. */
  namesClosed(text: string): boolean {
    const paths = Array.from(text.matchAll(/\/[^\s'"`:;,()<>]+/g), ([path]) => path);
    return [...new Set(paths)].some((path) => this.isClosed(path));
  }

  /** Whether the hooks themselves name one, which they may take for missing. */
  get hooksNameClosed(): boolean {
    return this.#hookTexts.some((text) => this.namesClosed(text));
  }

  /** Whether the person has a program that may look missing here, since what it consists of is closed. */
  hasProgram(name: string): boolean {
    if (name.includes("/")) return this.isClosed(resolve(this.#options.folder, name));
    const isInClosed = (folder: string) => this.#closed.some((closed) => contains(closed, folder));
    return programFolders(this.#options.git).some((folder) => isInClosed(folder) && lookAt(join(folder, name)));
  }
}

function programFolders(git: GitWriter): string[] {
  return (git.env["PATH"] ?? "").split(delimiter).filter(isAbsolute);
}

/** Where the links in these folders lead. A hook may pass over a program that is a link to nowhere. */
async function linkedPrograms(folders: readonly string[]): Promise<string[]> {
  const entries = await Promise.all(folders.map((path) => readdir(path, { withFileTypes: true }).catch(() => [])));
  const links = entries.flat().filter((entry) => entry.isSymbolicLink());
  return resolved(links.map(({ name, parentPath }) => join(parentPath, name)));
}

function resolved(paths: readonly string[]): Promise<string[]> {
  return Promise.all(paths.map((path) => realpath(path).catch(() => path)));
}

/** Leaves out what lies in another one of them. */
function outermost(paths: readonly string[]): string[] {
  const found: string[] = [];
  for (const path of [...new Set(paths)].sort((a, b) => a.length - b.length))
    if (!found.some((folder) => contains(folder, path))) found.push(path);
  return found;
}

function withLibraries(home: string): (programs: string) => string[] {
  return (programs) => {
    const around = dirname(programs);
    const hasOwn = basename(programs) === "bin" && around !== home;
    return [programs, ...(hasOwn ? BESIDE_PROGRAMS.map((name) => join(around, name)) : [])];
  };
}

/** Python's environments are named by the hooks and filters that were installed from them. */
function pythonFolders(text: string): string[] {
  const folders = Array.from(text.matchAll(/(\/[^\s'"=:;]+\/bin)\/python[\d.]*\b/g), ([, folder]) => folder!);
  return folders.filter((folder) => lookAt(join(dirname(folder), "pyvenv.cfg")));
}

/** The programs that are hooks. A link to any other file is none, and that may be a private one. */
async function hooksIn(hooksPath: string): Promise<string[]> {
  const names = await readdir(hooksPath).catch(() => []);
  const paths = names.filter((name) => !name.endsWith(".sample")).map((name) => join(hooksPath, name));
  return paths.filter((path) => {
    const status = statSync(path, { throwIfNoEntry: false });
    return status?.isFile() && (status.mode & 0o111) !== 0;
  });
}

/** A clone can borrow the objects of other repositories. */
async function borrowedObjects(git: GitWriter, repoRoot: string): Promise<string[]> {
  const counted = gitOk(await git({ argv: ["count-objects", "-v"], cwd: repoRoot }), "Looking for objects");
  return Array.from(counted.matchAll(/^alternate: (.+)$/gm), ([, path]) => path!);
}
