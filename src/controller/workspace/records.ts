import { z } from "zod";
import type { FolderGrant } from "./folders/folder-grants.ts";

/** One repository of a project's folder, or the plain folder that holds them. */
export type RepoEntry = {
  /** The folder below the project's, of one part; empty for the project's folder itself. */
  dir: string;
  name: string;
  kind: "git" | "folder";
  /** Whether a thread's work can be committed there. */
  writable: boolean;
  branch: string | null;
  remoteHost: string | null;
  /** Where it lies on this machine. It never leaves the controller. */
  path: string;
};

/** Which repositories a project's folder holds: one, one with others inside, several in a plain folder, or none. */
export type FolderLayout = {
  kind: "single" | "multi-context" | "multi-flat" | "folder";
  root: string;
  rootRepo: RepoEntry;
  subRepos: RepoEntry[];
};

/** The mode of a symbolic link, as Git counts it; the hash beside it is that of the link's target. */
export const SYMLINK_MODE = 0o120000;

export const fileVersionSchema = z.object({
  /** The SHA-256 of the content, in hexadecimal. */
  hash: z.string(),
  /** The permission bits, or `SYMLINK_MODE`. */
  mode: z.int(),
});
export type FileVersion = z.infer<typeof fileVersionSchema>;

const skippedSchema = z.object({ path: z.string(), reason: z.string() });
export type Skipped = z.infer<typeof skippedSchema>;

/** The `head` of what was copied from a plain folder. */
export const PLAIN_FOLDER = "directory";

const startingPoint = {
  /** The commit that the copy started from, or `PLAIN_FOLDER`. */
  head: z.string(),
  /** The SHA-256 of the index that the files were taken by; null when they were taken from the commit. */
  indexHash: z.string().nullable(),
  /** The thread's base branch, where the repository has it. */
  baseBranch: z.string().exactOptional(),
  /** The ref that the commit was taken from. */
  sourceRef: z.string().exactOptional(),
};

/** What a workspace's files were when the copy was made: everything else is the thread's own work. */
export const checkpointSchema = z.object({
  version: z.literal(1),
  ...startingPoint,
  /** By path from the copy's root; null for a file that Git tracks and that was not there. */
  files: z.record(z.string(), fileVersionSchema.nullable()),
  /** The Git object of each file whose content is that object's. */
  gitBlobs: z.record(z.string(), z.string()),
  /** Repositories further down that were left out. */
  excludedRoots: z.array(z.string()),
  /** The folders of a plain folder, so that empty ones exist in the copy too. */
  directories: z.array(z.string()).exactOptional(),
  /** The files in repositories that Git does not track, sorted; absent for a plain folder without any. */
  untracked: z.array(z.string()).exactOptional(),
  skipped: z.array(skippedSchema),
  /** Counts also those that the list has no room for. */
  skippedCount: z.int(),
  /** The repositories in folders of the root. */
  repos: z.array(z.object({ dir: z.string(), ...startingPoint })),
});
export type Checkpoint = z.infer<typeof checkpointSchema>;

export const sourceGrantSchema = z.object({
  id: z.string(),
  revision: z.int(),
  device: z.string(),
  inode: z.string(),
});
/** The grant that a workspace was copied under, as it was then. */
export type SourceGrant = Pick<FolderGrant, "id" | "revision" | "device" | "inode">;

/** A thread's copy of its project's folder. */
export type Workspace = {
  id: string;
  projectId: string;
  threadId: string;
  status: "preparing" | "prepared" | "error";
  /** Where the copied files lie. */
  hostPath: string;
  /** Its readers share it: who changes it works on a copy. */
  checkpoint: Checkpoint | null;
  error: string | null;
  /** The ids of copies that were set aside unfinished, the oldest first. */
  recovery: string[];
  sourceGrant: SourceGrant;
  includeUntracked: boolean;
  createdAt: string;
};

/** Where a thread's work happens: in the person's folder itself, or in a copy of it. */
export type Place =
  | { place: "directory"; path: string; cwd: string; shellAccess: "workspace" | "network" | "full" }
  | { place: "sandbox"; workspace: Pick<Workspace, "id" | "hostPath"> };
