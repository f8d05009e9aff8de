import { hash, randomUUID } from "node:crypto";
import { renameSync, unlinkSync } from "node:fs";
import { chmod, readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { isEnvFile } from "#shared/workspace/global-gitignore.ts";
import { isClosed, isMissing, lstatIfPresent, readBounded, safePath } from "../../base/paths.ts";
import { replaceFile } from "../../base/replace-file.ts";
import { openInside, unlessRefused } from "../git/file-content.ts";
import type { Checkpoint, FolderLayout, Skipped } from "../records.ts";
import { inCheckpoint } from "../rules.ts";
import { LARGEST_ENV_SOURCE, listEnvSources } from "./env-sources.ts";

const manifestSchema = z.object({
  version: z.literal(1),
  fingerprint: z.string(),
  /** By path, the SHA-256 of what the last sync put there. */
  files: z.record(z.string(), z.string()),
});

export type EnvSync = {
  /** The local files that the copy has now, sorted. */
  files: string[];
  /** Differs whenever any of their contents does. */
  fingerprint: string;
  /** The files that could not be copied. */
  problems: Skipped[];
};

export type EnvSyncOptions = {
  /** The person's folder, of which the layout is. */
  source: string;
  copyRoot: string;
  /** What the copy started with. */
  checkpoint: Pick<Checkpoint, "files">;
  /** Where the record of what was copied is kept. */
  stateDir: string;
  layout: FolderLayout;
};

/**
 * Brings the local files of a copy up to date with the person's folder. What a thread did to them is replaced, but a
 * file that is the copy's own stays. Log none of its failures: they can tell what the files hold.
 */
export async function syncEnvFiles(options: EnvSyncOptions): Promise<EnvSync> {
  const { source, copyRoot, stateDir, layout } = options;
  if (source !== layout.root) throw new Error("The local files layout does not match the source folder.");
  const [listed, manifest] = await Promise.all([listEnvSources(layout), readManifest(stateDir)]);
  const placed = new Map(Object.entries(manifest?.files ?? {}));

  const incoming = new Map<string, LocalFile>();
  const problems: Skipped[] = [];
  for (const { path } of listed.files) {
    const file = await readLocalFile(source, path);
    const reason = file ? await obstacle(options, path, placed.has(path)) : "It could not be read.";
    if (file && !reason) incoming.set(path, file);
    else problems.push({ path, reason: reason! });
  }

  for (const path of placed.keys()) {
    if (incoming.has(path) || (await findInside(source, path))) continue;
    const copied = await findInside(copyRoot, path);
    if (copied?.isFile()) inPinnedFolder(copyRoot, dirname(path), () => unlinkSync(basename(path)));
    placed.delete(path);
  }
  for (const [path, { bytes }] of incoming) placed.set(path, hash("sha256", bytes));

  const entries = [...placed].sort(([first], [second]) => (first < second ? -1 : 1));
  const fingerprint = hash("sha256", JSON.stringify(entries));
  // Before the files: one that is not on record counts as the thread's work, and would be published with it.
  if (fingerprint !== manifest?.fingerprint)
    await replaceFile(
      manifestPath(stateDir),
      JSON.stringify({ version: 1, fingerprint, files: Object.fromEntries(entries) }),
    );
  for (const [path, file] of incoming) await place(file, copyRoot, path, stateDir);
  return { files: entries.map(([path]) => path), fingerprint, problems };
}

/** The fingerprint that the last sync of a copy recorded; null before the first. */
export async function syncedEnvFingerprint(stateDir: string): Promise<string | null> {
  return (await readManifest(stateDir))?.fingerprint ?? null;
}

/** The paths of a copy that hold the person's local files, not the thread's work. */
export async function syncedEnvFiles(stateDir: string): Promise<ReadonlySet<string>> {
  return new Set(Object.keys((await readManifest(stateDir))?.files ?? {}));
}

function manifestPath(stateDir: string): string {
  return join(stateDir, "env-sync.json");
}

async function readManifest(stateDir: string): Promise<z.infer<typeof manifestSchema> | null> {
  try {
    return manifestSchema.parse(JSON.parse(await readFile(manifestPath(stateDir), "utf8")));
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

type LocalFile = { bytes: Buffer; mode: number };

/** Null for what is no ordinary file, too large by now, or closed to us. */
async function readLocalFile(root: string, path: string): Promise<LocalFile | null> {
  try {
    const opened = await openInside(root, path);
    if (!opened) return null;
    await using file = opened.file;
    const bytes = await readBounded(file, LARGEST_ENV_SOURCE);
    return bytes && { bytes, mode: opened.stat.mode & 0o777 };
  } catch (error) {
    if (isClosed(error)) return null;
    throw error;
  }
}

/** Why a local file can't take its place in a copy; null when it can. */
async function obstacle(
  { copyRoot, checkpoint }: EnvSyncOptions,
  path: string,
  wasPlaced: boolean,
): Promise<string | null> {
  const target = await unlessRefused(safePath(copyRoot, path));
  const found = target && (await lstatIfPresent(target));
  if (target === null || (found && !found.isFile())) return "Something else is in its place.";
  // Also when the thread removed it: what comes into its place counts as the thread's work, and gets published.
  const isOwn = inCheckpoint(checkpoint, path) || (found && !wasPlaced && !isEnvFile(basename(path)));
  return isOwn ? "The copy has a file of its own there." : null;
}

async function findInside(root: string, path: string) {
  const full = await unlessRefused(safePath(root, path));
  return full === null ? null : lstatIfPresent(full);
}

/** Leaves a file that is up to date alone: programs that watch it would start anew. */
async function place(file: LocalFile, copyRoot: string, path: string, stateDir: string): Promise<void> {
  const current = await readLocalFile(copyRoot, path);
  if (current?.mode === file.mode && current.bytes.equals(file.bytes)) return;
  // Out of the thread's reach until it is whole.
  const draft = join(stateDir, `env-${randomUUID()}`);
  try {
    await writeFile(draft, file.bytes, { flag: "wx", mode: 0o600 });
    await chmod(draft, file.mode);
    inPinnedFolder(copyRoot, dirname(path), () => renameSync(draft, basename(path)), { create: true });
  } finally {
    await rm(draft, { force: true });
  }
}
