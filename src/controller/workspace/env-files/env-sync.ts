import { hash } from "node:crypto";
import { chmod, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { z } from "zod";
import { isEnvFile } from "#shared/workspace/global-gitignore.ts";
import { namesOn } from "../../base/folded-name.ts";
import { isClosed, isMissing, lookAt, lstatIfPresent, readBounded, safePath } from "../../base/paths.ts";
import { replaceFile } from "../../base/replace-file.ts";
import { inCheckpoint } from "../exclusions.ts";
import { openInside, unlessRefused } from "../git/file-content.ts";
import type { Checkpoint, FolderLayout, Skipped } from "../records.ts";
import { ReplacedFiles } from "../set-aside.ts";
import { LARGEST_ENV_SOURCE, linkedFile, listEnvSources } from "./env-sources.ts";

const manifestSchema = z.object({
  version: z.literal(1),
  fingerprint: z.string(),
  /** Of the folder's grant at the last sync. */
  grantRevision: z.int().exactOptional(),
  /** By path, the SHA-256 of the folder's version as last copied; null when only the copy still has the file. */
  files: z.record(z.string(), z.string().nullable()),
});
type Manifest = z.infer<typeof manifestSchema>;

export type EnvSync = {
  /** The local files that the copy has now, sorted. */
  files: string[];
  /** Differs whenever any of their contents does. */
  fingerprint: string;
  /** The files that could not be copied. */
  problems: Skipped[];
  /** The files whose version in the copy was taken out of its place, and is kept. */
  setAside: string[];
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
  /** Of the folder's grant; a copy that gets its files only once needs none. */
  grantRevision?: number;
};

/** In place of the version of a file that is about to be copied. */
const NOT_THERE_YET = "";

/**
 * Brings the local files of a copy up to date with the person's folder. What a thread wrote into one stays until that
 * file changes in the folder, and one that it removed comes back. A file that is the copy's own stays in any case. Log
 * none of its failures: they can tell what the files hold.
 */
export async function syncEnvFiles(options: EnvSyncOptions): Promise<EnvSync> {
  const { source, copyRoot, stateDir, layout, grantRevision } = options;
  if (source !== layout.root) throw new Error("The local files layout does not match the source folder.");
  const nameOf = namesOn(copyRoot);
  const [listed, manifest] = await Promise.all([listEnvSources(layout), readManifest(stateDir)]);
  const spelled = new Map(listed.files.map(({ path }) => [nameOf(path), path]));
  // The person may have respelled a folder of them.
  const placed = new Map(
    Object.entries(manifest?.files ?? {}).map(([path, version]) => [spelled.get(nameOf(path)) ?? path, version]),
  );
  const copy = new ReplacedFiles(copyRoot, stateDir);

  const incoming = new Map<string, LocalFile & { before: string | null }>();
  const problems = [...listed.problems];
  for (const { path } of listed.files) {
    // What a link leads to lies elsewhere in the copy, or not at all.
    const file = await readLocalFile(source, (await linkedFile(source, path)) ?? path);
    const reason = file ? await obstacle(options, path, placed.has(path)) : "It could not be read.";
    if (file && !reason) incoming.set(path, { ...file, before: placed.get(path) ?? null });
    else problems.push({ path, reason: reason! });
  }

  // Another folder, such as a fresh clone, has no local files yet, and the copy's may be the last ones.
  const isSameFolder = manifest?.grantRevision === grantRevision;
  for (const [path, version] of placed) {
    if (version === null || incoming.has(path) || lookAt(join(source, path))) continue;
    if (isSameFolder && (await remove(copyRoot, copy, path))) placed.delete(path);
    else placed.set(path, null);
  }
  const record = async (fingerprint: string) => {
    const files = Object.fromEntries(placed);
    const written: Manifest = { version: 1, fingerprint, ...(grantRevision !== undefined && { grantRevision }), files };
    await replaceFile(manifestPath(stateDir), JSON.stringify(written));
  };
  const versions = new Map([...placed, ...[...incoming].map(([path, { version }]) => [path, version] as const)]);
  const entries = [...versions].sort(([first], [second]) => (first < second ? -1 : 1));
  const fingerprint = hash("sha256", JSON.stringify(entries));
  const isChanged = fingerprint !== manifest?.fingerprint || !isSameFolder;
  if (isChanged) {
    // A file that is not on record counts as the thread's work, and would be published with it.
    for (const [path, { before }] of incoming) placed.set(path, before ?? NOT_THERE_YET);
    await record("");
  }
  for (const [path, file] of incoming) {
    await place(copyRoot, copy, path, file);
    placed.set(path, file.version);
  }
  if (isChanged) await record(fingerprint);
  return { files: entries.map(([path]) => path), fingerprint, problems, setAside: copy.setAside };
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

async function readManifest(stateDir: string): Promise<Manifest | null> {
  try {
    return manifestSchema.parse(JSON.parse(await readFile(manifestPath(stateDir), "utf8")));
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

type LocalFile = { bytes: Buffer; mode: number; version: string };

/** Null for what is no ordinary file, too large by now, or closed to us. */
async function readLocalFile(root: string, path: string): Promise<LocalFile | null> {
  try {
    const opened = await openInside(root, path);
    if (!opened) return null;
    await using file = opened.file;
    const bytes = await readBounded(file, LARGEST_ENV_SOURCE);
    return bytes && { bytes, mode: opened.stat.mode & 0o777, version: hash("sha256", bytes) };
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

/** Leaves a file alone while the folder's is the one of `before`: programs that watch it would start anew. */
async function place(
  copyRoot: string,
  copy: ReplacedFiles,
  path: string,
  file: LocalFile & { before: string | null },
): Promise<void> {
  const found = await findInside(copyRoot, path);
  const current = found && (await readLocalFile(copyRoot, path));
  const isSame = current?.version === file.version;
  if (isSame ? current.mode === file.mode : found && file.before === file.version) return;
  const write = async (draft: string) => {
    await writeFile(draft, file.bytes, { flag: "wx", mode: 0o600 });
    await chmod(draft, file.mode);
  };
  await copy.place(path, write, { keeps: found !== null && !isSame && current?.version !== file.before });
}

/** Takes a file out of the copy. It may be the last one of its kind. */
async function remove(copyRoot: string, copy: ReplacedFiles, path: string): Promise<boolean> {
  const found = await findInside(copyRoot, path);
  if (found?.isFile()) await copy.remove(path);
  return !found || found.isFile();
}
