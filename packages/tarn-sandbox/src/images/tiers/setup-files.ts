import { createHash, hash, randomUUID } from "node:crypto";
import { constants, lstatSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";

const FILES = new Set([
  "package.json",
  "pnpm-lock.yaml",
  "pnpm-workspace.yaml",
  "package-lock.json",
  "yarn.lock",
  "bun.lockb",
  "bun.lock",
  ".npmrc",
  ".nvmrc",
  ".node-version",
  ".tool-versions",
  "Gemfile",
  "Gemfile.lock",
  "poetry.lock",
  "pyproject.toml",
  "Pipfile",
  "Pipfile.lock",
  "uv.lock",
  "go.mod",
  "go.sum",
  "Cargo.toml",
  "Cargo.lock",
  "composer.json",
  "composer.lock",
  "schema.prisma",
  "schema.rb",
  "structure.sql",
  "compose.yml",
  "compose.yaml",
]);
const NAMES = /^(?:requirements.*\.txt|(?:Dockerfile|docker-compose|\.env).*)$/s;
const FOLDERS = new Set(["prisma", "migrations", "migrate", "drizzle"]);

/** Whether a project's setup may come out otherwise when this file changes. */
export function isSetupSensitivePath(path: string): boolean {
  const folders = path.split("/");
  const name = folders.pop()!;
  return FILES.has(name) || NAMES.test(name) || folders.some((folder) => FOLDERS.has(folder));
}

/**
 * Tells one state of the files that a setup depends on from another. A file that can't be read is like no other state,
 * but one that is not there does not count: Git may track files that nobody has.
 */
export async function setupFilesDigest(root: string, paths: readonly string[]): Promise<string> {
  const states: [path: string, state: string][] = [];
  for (const path of paths.filter(isSetupSensitivePath).sort()) {
    const full = join(root, path);
    const state =
      (await fileHash(full)) ?? (lstatSync(full, { throwIfNoEntry: false }) && `unreadable:${randomUUID()}`);
    if (state) states.push([path, state]);
  }
  return hash("sha256", JSON.stringify(states));
}

/** The SHA-256 of a file's content; null when it can't be read. */
export async function fileHash(path: string): Promise<string | null> {
  try {
    // So that a pipe without another end keeps nobody waiting.
    await using file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
    if (!(await file.stat()).isFile()) return null;
    const digest = createHash("sha256");
    for await (const piece of file.createReadStream({ autoClose: false })) digest.update(piece);
    return digest.digest("hex");
  } catch {
    return null;
  }
}
