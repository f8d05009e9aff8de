import type { FSWatcher } from "node:fs";
import { watch } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import type { Log } from "#lib/log.ts";
import { APPS_YAML_CANDIDATES, appsYamlPath } from "#sandbox/definition/workspace-apps-yaml.ts";
import { git, repositoryLayout } from "../../workspace/git/git.ts";

const APPS_YAML_DEBOUNCE_MS = 3_000;

/** A project's folder, and the folders of its repositories. */
export type WatchedProject = { id: string; root: string; repoDirs: readonly string[] | null };

type AppsYamlWatcherOptions = {
  projects(): WatchedProject[];
  /** Differs whenever the apps files that hold for the project do. */
  fingerprint(projectId: string): Promise<string>;
  changed(projectId: string): unknown;
  log: Log;
  debounceMs?: number;
};

/** Notices when a project's apps files change outside of the application, or when another branch brings others. */
export class AppsYamlWatcher {
  readonly #options: AppsYamlWatcherOptions;
  readonly #watched = new Map<string, ProjectWatch>();
  #syncing: Promise<void> = Promise.resolve();
  #closed = false;

  constructor(options: AppsYamlWatcherOptions) {
    this.#options = options;
  }

  /** Watches the projects that there are now, and no others. */
  sync(): Promise<void> {
    // One that failed has told its own caller.
    this.#syncing = this.#syncing
      .catch(() => {})
      .then(async () => {
        const projects = this.#closed ? [] : this.#options.projects();
        for (const [id, { project }] of this.#watched)
          if (!projects.some((current) => isSame(current, project))) this.#stop(id);
        for (const project of projects) if (!this.#watched.has(project.id)) await this.#watch(project);
      });
    return this.#syncing;
  }

  close(): void {
    this.#closed = true;
    for (const id of [...this.#watched.keys()]) this.#stop(id);
  }

  async #watch(project: WatchedProject): Promise<void> {
    const { debounceMs = APPS_YAML_DEBOUNCE_MS, log } = this.#options;
    try {
      const fingerprint = await this.#options.fingerprint(project.id);
      const folders = await watchedFolders(project);
      if (this.#closed) return;
      const watched = new ProjectWatch(project, fingerprint, debounceMs, () => void this.#settle(watched));
      this.#watched.set(project.id, watched);
      watched.follow(folders);
    } catch (error) {
      log("Could not watch a project's apps.yml.", error);
    }
  }

  #stop(id: string): void {
    this.#watched.get(id)?.close();
    this.#watched.delete(id);
  }

  async #settle(watched: ProjectWatch): Promise<void> {
    const { changed, fingerprint: read, log, projects } = this.#options;
    const { project } = watched;
    if (this.#watched.get(project.id) !== watched) return;
    try {
      if (!projects().some((current) => isSame(current, project))) return this.#stop(project.id);
      // Another branch has its commits elsewhere.
      watched.follow(await watchedFolders(project));
      const fingerprint = await read(project.id);
      if (this.#watched.get(project.id) !== watched || fingerprint === watched.fingerprint) return;
      watched.fingerprint = fingerprint;
      log("apps.yml changed in a project folder; its sandbox tiers are refreshed.");
      await changed(project.id);
    } catch (error) {
      log(`Could not refresh the project's tiers (${error instanceof Error ? error.name : "error"}).`);
    }
  }
}

function isSame(one: WatchedProject, other: WatchedProject): boolean {
  return (
    one.id === other.id && one.root === other.root && JSON.stringify(one.repoDirs) === JSON.stringify(other.repoDirs)
  );
}

/** Folders by their paths, each with the names in it that count; null for any. */
type Folders = ReadonlyMap<string, ReadonlySet<string> | null>;

/** Where an apps file can change: where it may lie, and where Git says which commit holds. */
async function watchedFolders({ root, repoDirs }: WatchedProject): Promise<Folders> {
  const folders = new Map<string, Set<string> | null>([[root, new Set([".git"])]]);
  const add = (folder: string, ...names: string[]) => {
    const known = folders.get(folder);
    if (known !== null) folders.set(folder, new Set([...(known ?? []), ...names]));
  };
  for (const dir of repoDirs?.length ? repoDirs : ["."]) {
    const repository = resolve(root, dir);
    for (const candidate of APPS_YAML_CANDIDATES) {
      const path = resolve(root, appsYamlPath(dir, candidate));
      add(dirname(path), basename(path));
      // So that a folder which comes later is noticed.
      if (dirname(path) !== repository) add(repository, basename(dirname(path)));
    }
    try {
      const { gitDir, commonDir } = await repositoryLayout(repository);
      const branch = (await git(repository, ["symbolic-ref", "--quiet", "HEAD"], { codes: [1] })).trim();
      add(gitDir, "HEAD");
      add(commonDir, "packed-refs", "refs");
      add(join(commonDir, "refs"), "heads");
      folders.set(join(commonDir, "refs/heads"), null);
      if (branch) folders.set(dirname(join(commonDir, branch)), null);
    } catch {
      // A folder without Git has its apps file alone.
    }
  }
  return folders;
}

/** Follows the folders of one project, and tells once what changed there has come to rest. */
class ProjectWatch {
  readonly project: WatchedProject;
  fingerprint: string;
  readonly #debounceMs: number;
  readonly #settled: () => void;
  readonly #watchers = new Map<string, FSWatcher>();
  #folders: Folders = new Map();
  #timer: NodeJS.Timeout | null = null;
  #closed = false;

  constructor(project: WatchedProject, fingerprint: string, debounceMs: number, settled: () => void) {
    this.project = project;
    this.fingerprint = fingerprint;
    this.#debounceMs = debounceMs;
    this.#settled = settled;
  }

  follow(folders: Folders): void {
    if (this.#closed) return;
    this.#folders = folders;
    for (const folder of this.#watchers.keys()) if (!folders.has(folder)) this.#detach(folder);
    for (const folder of folders.keys()) if (!this.#watchers.has(folder)) this.#attach(folder);
  }

  close(): void {
    this.#closed = true;
    clearTimeout(this.#timer ?? undefined);
    for (const folder of [...this.#watchers.keys()]) this.#detach(folder);
  }

  /** A folder that is not there gets its watcher when the one above it tells that it came. */
  #attach(folder: string): void {
    this.#detach(folder);
    try {
      const watcher = watch(folder, { persistent: false }, (_event, name) => this.#notice(folder, name));
      watcher.on("error", () => this.#detach(folder));
      this.#watchers.set(folder, watcher);
    } catch {
      // It is not there, or closed to us.
    }
  }

  #detach(folder: string): void {
    this.#watchers.get(folder)?.close();
    this.#watchers.delete(folder);
  }

  #notice(folder: string, name: string | null): void {
    const names = this.#folders.get(folder);
    if (this.#closed || (name !== null && names && !names.has(name))) return;
    const changed = join(folder, name ?? "");
    for (const below of this.#folders.keys())
      if (below !== folder && (below === changed || below.startsWith(`${changed}/`))) this.#attach(below);
    clearTimeout(this.#timer ?? undefined);
    this.#timer = setTimeout(this.#settled, this.#debounceMs).unref();
  }
}
