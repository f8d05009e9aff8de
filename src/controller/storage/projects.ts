import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { SQLInputValue } from "node:sqlite";
import { z } from "zod";
import { LOCAL_PROJECT_NAME_MAX } from "#ipc/projects.ts";
import { LOCATE_FOLDER } from "#shared/product/locate-folder.ts";
import { freeSlugCandidates, slugifyName } from "#shared/product/slugs.ts";
import { Refusal } from "#shared/refusal.ts";
import { foldedName } from "../base/folded-name.ts";
import { lookAt } from "../base/paths.ts";
import type { FolderGrant, FolderIdentity, FolderState } from "../workspace/folders/folder-grants.ts";
import { AWAITS_FOLDER, assertFolderGranted, existedAt, folderState } from "../workspace/folders/folder-grants.ts";
import type { SourceRoot } from "../workspace/git/git.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";
import { IS_LIVE } from "./runs/run-kinds.ts";
import { Settings } from "./settings.ts";

/** The ids of restored projects whose folder is not known yet. Whatever would start there by itself waits, or it is lost. */
export const PROJECTS_WITHOUT_FOLDER = `SELECT project_id FROM folder_grants WHERE device = '${AWAITS_FOLDER}'`;

export class ProjectRefused extends Refusal {}

export const PROJECT_REMOVED = "This folder was removed from Tarnwick. Open it again to use it.";
const DEFAULT_PROJECT_REMOVE_REFUSED =
  "This is the default project. Make another project the default first, then remove it.";

const DEFAULT_PROJECT = "default-project";
const defaultProjectSchema = z.object({ projectId: z.string() });

/** A folder that the person opened, with the threads made in it. */
export type Project = {
  id: string;
  name: string;
  slug: string;
  createdAt: string;
  grant: FolderGrant;
  /** Since when the project is hidden and its folder no longer read; null while it is shown. */
  removedAt: string | null;
  isDefault: boolean;
  /** The repositories in the project's folder, "." for the folder itself; null when it holds no others. */
  repoDirs: string[] | null;
};

/** A folder that the person chose, as it was found on disk. */
export type ChosenFolder = SourceRoot & { remoteHost: string | null };

/** Who named a project's repository folders: a template's or the person's list is never replaced by a detected one. */
export type RepoDirsSource = "template" | "detected";

export type ProjectUsage = {
  /** Threads of the person's own. */
  threadCount: number;
  lastUsedAt: string | null;
  /** Runs that have not ended, in any thread of the project. */
  liveRunCount: number;
};

/** The projects and, for each, the folder that the person granted. */
export class Projects {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #settings: Settings;

  constructor(database: Database) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#settings = new Settings(database);
  }

  /** The person's projects: those shown before those removed, the default first, then in the order they were opened. */
  list(): Project[] {
    return this.#select("internal_kind IS NULL ORDER BY removed_at IS NOT NULL, isDefault DESC, created_at, rowid");
  }

  get(id: string): Project {
    const [project] = this.#select("id = ?", id);
    if (!project) throw new Error("Project not found.");
    return project;
  }

  grant(projectId: string): FolderGrant {
    const row = this.#sqlite
      .prepare(
        `SELECT id, project_id AS projectId, host_path AS hostPath, device, inode, kind, remote_host AS remoteHost,
           revision, granted_at AS grantedAt, include_untracked AS includeUntracked
         FROM folder_grants WHERE project_id = ?`,
      )
      .get(projectId);
    if (!row) throw new Error("This project has no folder grant.");
    return { ...row, includeUntracked: row["includeUntracked"] === 1 } as FolderGrant;
  }

  /** The project whose folder was granted at this path. */
  findByPath(hostPath: string): Project | null {
    return this.#select("id = (SELECT project_id FROM folder_grants WHERE host_path = ?)", hostPath)[0] ?? null;
  }

  /** The project whose granted folder is this very one, wherever it was when it was granted. */
  findByIdentity(found: FolderIdentity, root: string): Project | null {
    const candidates = this.#select(
      `id IN (SELECT project_id FROM folder_grants WHERE inode = ?)
       ORDER BY removed_at IS NOT NULL, (SELECT granted_at FROM folder_grants WHERE project_id = projects.id) DESC`,
      String(found.ino),
    ).filter(({ grant }) => existedAt(found, grant.grantedAt));
    return (
      candidates.find(({ grant }) => grant.device === String(found.dev)) ??
      candidates.find(({ grant }) => isOnReattachedDisk(root, grant)) ??
      null
    );
  }

  /** The project that opening this folder leads to. */
  ownerOf(root: string, identity: FolderIdentity): Project | null {
    // The folder itself says more than its place, to which it may have been renamed after another one was deleted.
    const owners = [this.findByIdentity(identity, root), this.findByPath(root)].filter((project) => project !== null);
    return owners.find(({ removedAt }) => !removedAt) ?? owners[0] ?? null;
  }

  /** The project that the person made the default, else the oldest one. */
  defaultId(): string | null {
    const chosen = defaultProjectSchema.safeParse(this.#settings.get(DEFAULT_PROJECT)).data?.projectId ?? null;
    const row = this.#sqlite
      .prepare(
        `SELECT id FROM projects WHERE removed_at IS NULL AND internal_kind IS NULL
         ORDER BY id = ? DESC, created_at, rowid LIMIT 1`,
      )
      .get(chosen);
    return row ? (row["id"] as string) : null;
  }

  setDefault(id: string): Project {
    const project = this.#getShown(id);
    if (!project.isDefault) this.#settings.set(DEFAULT_PROJECT, { projectId: id });
    return this.get(id);
  }

  /** Grants a folder that the person chose: to the project that it belongs to, shown again if need be, or to a new one. */
  upsert(
    folder: ChosenFolder,
    identity: FolderIdentity,
    { includeUntracked }: { includeUntracked?: boolean | undefined } = {},
  ): Project {
    const found = foundGrant(folder, identity);
    return this.#database.atomically(() => {
      const known = this.ownerOf(folder.root, identity);
      if (!known) return this.#add(found, includeUntracked ?? true);
      const isInPlace = foldedName(known.grant.hostPath) === foldedName(folder.root);
      if (!isInPlace && !known.removedAt)
        throw new ProjectRefused(
          `This folder was moved from an existing project. Use ${LOCATE_FOLDER} to reconnect it with its threads.`,
        );
      const { device, inode, revision } = known.grant;
      const isSameFolder = isInPlace && device === found.device && inode === found.inode;
      this.#regrant(known.id, found, isSameFolder ? revision : revision + 1);
      this.#sqlite.prepare("UPDATE projects SET removed_at = NULL WHERE id = ?").run(known.id);
      return includeUntracked === undefined ? this.get(known.id) : this.setIncludeUntracked(known.id, includeUntracked);
    });
  }

  /**
   * Points a project at another folder, in which these repositories were detected. A project without threads gives its
   * folder up for that and is hidden: the person opened the folder before they thought of the older project.
   */
  reconnect(
    id: string,
    folder: ChosenFolder,
    identity: FolderIdentity,
    detectedDirs: readonly string[] | null,
  ): Project {
    const found = foundGrant(folder, identity);
    return this.#database.atomically(() => {
      const { grant } = this.#getShown(id);
      const owners = this.#select(
        `id <> ? AND removed_at IS NULL
         AND id IN (SELECT project_id FROM folder_grants WHERE host_path = ? OR (device = ? AND inode = ?))`,
        id,
        found.hostPath,
        found.device,
        found.inode,
      ).filter((owner) => owner.grant.hostPath === found.hostPath || existedAt(identity, owner.grant.grantedAt));
      for (const owner of owners) {
        if (this.#sqlite.prepare("SELECT 1 FROM threads WHERE project_id = ?").get(owner.id))
          throw new ProjectRefused(
            `That folder already belongs to another project. Remove “${owner.name}” first, or choose a different folder.`,
          );
        this.#hide(owner.id);
      }
      this.#regrant(id, found, grant.revision + 1);
      if (this.repoDirsSource(id) === "detected") this.#writeRepoDirs(id, detectedDirs, "detected");
      return this.get(id);
    });
  }

  /** Changes the name that the person sees; the slug and the folder stay. */
  rename(id: string, name: string): Project {
    const trimmed = name.trim();
    if (trimmed.length === 0 || trimmed.length > LOCAL_PROJECT_NAME_MAX)
      throw new ProjectRefused("Enter a name of 1 to 120 characters.");
    this.#sqlite.prepare("UPDATE projects SET name = ? WHERE id = ?").run(trimmed, id);
    return this.get(id);
  }

  /** Chooses whether workspaces made from now on copy untracked files. */
  setIncludeUntracked(id: string, value: boolean): Project {
    this.#sqlite.prepare("UPDATE folder_grants SET include_untracked = ? WHERE project_id = ?").run(Number(value), id);
    return this.get(id);
  }

  setRepoDirs(id: string, dirs: readonly string[] | null, source: RepoDirsSource = "template"): Project {
    return this.#database.atomically(() => {
      this.#writeRepoDirs(id, dirs, source);
      return this.get(id);
    });
  }

  repoDirsSource(id: string): RepoDirsSource {
    const source = this.#settings.get(repoDirsSourceKey(id));
    if (source === "template" || source === "detected") return source;
    // Projects from before the source was kept had a list only when a template gave it.
    return this.get(id).repoDirs?.length ? "template" : "detected";
  }

  /** Hides a project. Its threads stay, and so does its grant, by which opening the folder again brings it back. */
  remove(id: string): void {
    this.#database.atomically(() => {
      const project = this.get(id);
      if (project.removedAt) return;
      if (project.isDefault && this.list().filter(({ removedAt }) => !removedAt).length > 1)
        throw new ProjectRefused(DEFAULT_PROJECT_REMOVE_REFUSED);
      this.#hide(id);
    });
  }

  usage(id: string): ProjectUsage {
    return this.#sqlite
      .prepare(
        `SELECT count(*) AS threadCount, max(updated_at) AS lastUsedAt,
           (SELECT count(*) FROM runs JOIN threads ON threads.id = thread_id
            WHERE project_id = :id AND ${IS_LIVE}) AS liveRunCount
         FROM threads WHERE project_id = :id AND agent_slug IS NULL`,
      )
      .get({ id }) as ProjectUsage;
  }

  folderState(grant: FolderGrant): Promise<FolderState> {
    return folderState(grant);
  }

  /** Gives the project's grant if it still holds. Call it before every read of the folder. */
  async assertGrant(projectId: string): Promise<FolderGrant> {
    const { grant } = this.#getShown(projectId);
    const { hostPath, device } = await assertFolderGranted(grant);
    if (hostPath === grant.hostPath && device === grant.device) return grant;
    // Its disk was attached again, or the person respelled its name.
    this.#sqlite
      .prepare("UPDATE folder_grants SET host_path = ?, device = ? WHERE id = ? AND revision = ?")
      .run(hostPath, device, grant.id, grant.revision);
    return { ...grant, hostPath, device };
  }

  /** The first slug for the name that no project has, removed ones included. */
  uniqueSlug(name: string): string {
    const isTaken = this.#sqlite.prepare("SELECT 1 FROM projects WHERE slug = ?");
    for (const slug of freeSlugCandidates(slugifyName(name, { fallback: "folder" })))
      if (!isTaken.get(slug)) return slug;
    throw new ProjectRefused(`There are already too many projects named ${name}. Rename one, then try again.`);
  }

  #select(condition: string, ...values: SQLInputValue[]): Project[] {
    return this.#sqlite
      .prepare(
        `SELECT id, name, slug, created_at AS createdAt, removed_at AS removedAt, repo_dirs_json AS repoDirs,
           id = ? AS isDefault
         FROM projects WHERE ${condition}`,
      )
      .all(this.defaultId(), ...values)
      .map(
        (row) =>
          ({
            ...row,
            grant: this.grant(row["id"] as string),
            isDefault: row["isDefault"] === 1,
            repoDirs: JSON.parse((row["repoDirs"] as string | null) ?? "null"),
          }) as Project,
      );
  }

  #getShown(id: string): Project {
    const project = this.get(id);
    if (project.removedAt) throw new ProjectRefused(PROJECT_REMOVED);
    return project;
  }

  #add(found: FoundGrant, includeUntracked: boolean): Project {
    const id = randomUUID();
    const name = basename(found.hostPath) || "Folder";
    this.#sqlite
      .prepare("INSERT INTO projects (id, name, slug, created_at) VALUES (?, ?, ?, ?)")
      .run(id, name, this.uniqueSlug(name), found.grantedAt);
    this.#sqlite
      .prepare(
        `INSERT INTO folder_grants
           (id, project_id, host_path, device, inode, kind, remote_host, revision, granted_at, include_untracked)
         VALUES (:grantId, :id, :hostPath, :device, :inode, :kind, :remoteHost, 1, :grantedAt, :includeUntracked)`,
      )
      .run({ ...found, grantId: randomUUID(), id, includeUntracked: Number(includeUntracked) });
    return this.get(id);
  }

  #hide(id: string): void {
    this.#sqlite.prepare("UPDATE projects SET removed_at = ? WHERE id = ?").run(new Date().toISOString(), id);
  }

  /** Makes this the project's folder. Copies of an earlier one keep the identity of that. */
  #regrant(id: string, found: FoundGrant, revision: number): void {
    this.#exchangePlaces(id, found.hostPath);
    this.#sqlite
      .prepare(
        `UPDATE folder_grants
         SET host_path = :hostPath, device = :device, inode = :inode, kind = :kind, remote_host = :remoteHost,
           revision = :revision, granted_at = :grantedAt
         WHERE project_id = :id`,
      )
      .run({ ...found, id, revision });
  }

  /** Leaves the project's place to the one that holds this path, since each needs a place of its own. */
  #exchangePlaces(id: string, hostPath: string): void {
    const holder = this.findByPath(hostPath);
    if (!holder || holder.id === id) return;
    const left = this.grant(id).hostPath;
    const move = this.#sqlite.prepare("UPDATE folder_grants SET host_path = ? WHERE project_id = ?");
    move.run(id, id);
    move.run(left, holder.id);
  }

  #writeRepoDirs(id: string, dirs: readonly string[] | null, source: RepoDirsSource): void {
    this.#sqlite
      .prepare("UPDATE projects SET repo_dirs_json = ? WHERE id = ?")
      .run(dirs?.length ? JSON.stringify(dirs) : null, id);
    this.#settings.set(repoDirsSourceKey(id), source);
  }
}

/** What a grant says of the folder that it is for. */
type FoundGrant = Pick<FolderGrant, "hostPath" | "device" | "inode" | "kind" | "remoteHost" | "grantedAt">;

function foundGrant({ root, source, remoteHost }: ChosenFolder, { dev, ino }: FolderIdentity): FoundGrant {
  const gitKind = remoteHost ? "git-remote" : "git";
  return {
    hostPath: root,
    device: String(dev),
    inode: String(ino),
    kind: source === "folder" ? "folder" : gitKind,
    remoteHost,
    grantedAt: new Date().toISOString(),
  };
}

/**
 * Whether a folder with the same number can be the granted one on a disk that was attached again, and got another device
 * number and place by that.
 */
function isOnReattachedDisk(root: string, { hostPath }: FolderGrant): boolean {
  return basename(root) === basename(hostPath) && lookAt(hostPath) === null;
}

function repoDirsSourceKey(projectId: string): string {
  return `repo-dirs-source:${projectId}`;
}
