import { lstat, readdir, readlink } from "node:fs/promises";
import { join } from "node:path";
import { excludedFromImage } from "#shared/sandbox/excluded-from-image.ts";
import { reservedPath } from "#shared/workspace/reserved-paths.ts";
import { fileHash } from "../tiers/setup-files.ts";
import { holdsGitSettings, notCounted, setupGitSetting } from "./image-paths.ts";

/** What stands at a path, as one text: "missing", "dir", "link:<target>" or "file:<size>:<mode>:<time>". */
type EntryState = string;
const MISSING: EntryState = "missing";

/** The states of all paths below a folder, each folder before what lies in it. */
export type Manifest = ReadonlyMap<string, EntryState>;

/** How it was before the setup. */
export type Baseline = {
  manifest: Manifest;
  /** The SHA-256 of project files as they were copied; null for one that was not there. */
  hashes?: ReadonlyMap<string, string | null>;
};

/** How it is now. Paths are relative, and empty for the folder itself. */
export type EffectsSource = {
  /** Sorted. */
  entries(folder: string): Promise<{ name: string; isFolder: boolean }[]>;
  state(path: string): Promise<EntryState>;
  /** Whether a file has this SHA-256. */
  holds(path: string, sha: string): Promise<boolean>;
};

/** What a setup did to a copy of the project. */
export type Effects = {
  /** What it made, and an image keeps. */
  outputs: string[];
  /** What it changed and no image carries, so that it has to run again in each copy. */
  leftOut: string[];
  /** What was there before and is no part of the project. */
  removed: string[];
};

/** Every folder on the way to one of the paths. */
export function foldersAbove(paths: Iterable<string>): Set<string> {
  const folders = new Set<string>();
  for (const path of paths)
    for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
      const folder = path.slice(0, end);
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  return folders;
}

/** The state of one path of a folder on this machine. */
export async function entryState(root: string, path: string): Promise<EntryState> {
  const full = join(root, path);
  try {
    const found = await lstat(full);
    if (found.isDirectory()) return "dir";
    if (found.isSymbolicLink()) return `link:${await readlink(full).catch(() => "?")}`;
    return `file:${found.size}:${found.mode & 0o7777}:${found.mtimeMs}`;
  } catch {
    return MISSING;
  }
}

export function diskSource(root: string): EffectsSource {
  return {
    async entries(folder) {
      const found = await readdir(join(root, folder), { withFileTypes: true });
      return found.map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() })).sort(byName);
    },
    state: (path) => entryState(root, path),
    holds: async (path, sha) => (await fileHash(join(root, path))) === sha,
  };
}

export function byName(a: { name: string }, b: { name: string }): number {
  return a.name < b.name ? -1 : 1;
}

export async function setupManifest(root: string): Promise<Manifest> {
  const source = diskSource(root);
  const manifest = new Map<string, EntryState>();
  const walk = async (folder: string) => {
    const entries = await source.entries(folder);
    const states = await Promise.all(entries.map(({ name }) => source.state(pathIn(folder, name))));
    for (const [index, { name, isFolder }] of entries.entries()) {
      const path = pathIn(folder, name);
      manifest.set(path, states[index]!);
      if (isFolder) await walk(path);
    }
  };
  await walk("");
  return manifest;
}

/** What a setup did in a folder of this machine. */
export function setupEffects(
  root: string,
  projectFiles: readonly string[],
  baseline?: Baseline,
  options?: { changedOnly?: boolean },
): Promise<Effects> {
  return effectsOf(diskSource(root), projectFiles, baseline, options);
}

/**
 * Compares how it is with how it was. Without a baseline it lists all that is not the project's own. With `changedOnly`
 * the outputs are only those that are not as they were.
 */
export async function effectsOf(
  source: EffectsSource,
  projectFiles: readonly string[],
  baseline?: Baseline,
  { changedOnly = false }: { changedOnly?: boolean } = {},
): Promise<Effects> {
  const comparison = new Comparison(source, projectFiles, baseline, changedOnly);
  await comparison.walk("");
  comparison.findMissing();
  return comparison.effects;
}

class Comparison {
  readonly effects: Effects = { outputs: [], leftOut: [], removed: [] };
  readonly #source: EffectsSource;
  readonly #files: ReadonlySet<string>;
  readonly #folders: ReadonlySet<string>;
  readonly #baseline: Baseline | undefined;
  readonly #changedOnly: boolean;
  readonly #seen = new Set<string>();

  constructor(
    source: EffectsSource,
    projectFiles: readonly string[],
    baseline: Baseline | undefined,
    changedOnly: boolean,
  ) {
    this.#source = source;
    this.#files = new Set(projectFiles);
    this.#folders = foldersAbove(projectFiles);
    this.#baseline = baseline;
    this.#changedOnly = changedOnly;
  }

  async walk(folder: string): Promise<void> {
    for (const { name, isFolder } of await this.#source.entries(folder)) {
      const path = pathIn(folder, name);
      if (excludedFromImage(path)) {
        if (!this.#baseline) continue;
        if (!notCounted(path)) await this.#judge(path, isFolder);
        else if (isFolder && holdsGitSettings(path)) await this.#findGitSettings(path);
      } else if (this.#files.has(path)) {
        if (this.#baseline) await this.#compare(path);
      } else {
        this.#seen.add(path);
        const isOutput = !(isFolder && this.#folders.has(path)) && !(await this.#isAsBefore(path));
        if (isOutput) this.effects.outputs.push(path);
        if (isFolder) await this.walk(path);
      }
    }
  }

  async #isAsBefore(path: string): Promise<boolean> {
    if (!this.#changedOnly || !this.#baseline) return false;
    return this.#baseline.manifest.get(path) === (await this.#source.state(path));
  }

  /** Looks at what no image carries. A new folder counts as a whole. */
  async #judge(path: string, isFolder: boolean): Promise<void> {
    if (reservedPath(path)) return;
    const isChanged = !(await this.#compare(path));
    if (!isFolder || (isChanged && !this.#baseline!.manifest.has(path))) return;
    for (const entry of await this.#source.entries(path)) await this.#judge(pathIn(path, entry.name), entry.isFolder);
  }

  async #findGitSettings(folder: string): Promise<void> {
    for (const { name, isFolder } of await this.#source.entries(folder)) {
      const path = pathIn(folder, name);
      if (setupGitSetting(path)) await this.#judge(path, isFolder);
      else if (isFolder && holdsGitSettings(path)) await this.#findGitSettings(path);
    }
  }

  /** Gives whether the path is as it was. A file may have been written anew with the same content. */
  async #compare(path: string): Promise<boolean> {
    this.#seen.add(path);
    const { hashes, manifest } = this.#baseline!;
    const before = manifest.get(path) ?? MISSING;
    const now = await this.#source.state(path);
    if (before === now) return true;
    const sha = this.#files.has(path) ? hashes?.get(path) : null;
    if (sha && modeOf(before) !== null && modeOf(before) === modeOf(now) && (await this.#source.holds(path, sha)))
      return true;
    this.effects.leftOut.push(path);
    return false;
  }

  /** Finds what was there before and is gone. Of a folder, what lay in it goes without saying. */
  findMissing(): void {
    const { leftOut, removed } = this.effects;
    const gone = new Set([...leftOut, ...removed]);
    for (const path of this.#baseline?.manifest.keys() ?? []) {
      if (this.#seen.has(path) || reservedPath(path) || notCounted(path) || isBelow(path, gone)) continue;
      const isCarried = !this.#files.has(path) && !this.#folders.has(path) && !excludedFromImage(path);
      (isCarried ? removed : leftOut).push(path);
      gone.add(path);
    }
  }
}

function pathIn(folder: string, name: string): string {
  return folder === "" ? name : `${folder}/${name}`;
}

/** The permissions of a file; null for anything else. */
function modeOf(state: EntryState): string | null {
  return /^file:\d+:(\d+):/.exec(state)?.[1] ?? null;
}

function isBelow(path: string, folders: ReadonlySet<string>): boolean {
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1))
    if (folders.has(path.slice(0, end))) return true;
  return false;
}
