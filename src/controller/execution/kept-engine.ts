import { createHash, randomUUID } from "node:crypto";
import {
  constants,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from "node:fs";
import { join } from "node:path";
import type { Log } from "#lib/log.ts";

const FOLDER = "engine-programs";
/** The version that runs now, and the one whose agents may still work. */
const KEPT = 2;

/**
 * Copies an installed build's engine program into the data folder, and gives the copy. An update replaces the application
 * while agents work on, and they load parts of their program only when they need them.
 */
export function keepEngineProgram(program: string, dataDir: string, log: Log): string {
  try {
    return keep(program, dataDir);
  } catch (error) {
    log("An update would end the agents at work: their program could not be kept.", error);
    return program;
  }
}

function keep(program: string, dataDir: string): string {
  const folder = join(dataDir, FOLDER);
  const version = join(folder, fingerprint(program));
  // Engines are known by the names of their program and its folder.
  const copy = join(version, "node-engine");
  if (!existsSync(copy)) {
    const draft = join(folder, `draft-${randomUUID()}`);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    cpSync(program, join(draft, "node-engine"), { recursive: true, mode: constants.COPYFILE_FICLONE });
    renameSync(draft, version);
  }
  const now = new Date();
  utimesSync(version, now, now);
  const versions = readdirSync(folder)
    .map((name) => join(folder, name))
    .sort((one, other) => statSync(other).ctimeMs - statSync(one).ctimeMs);
  for (const outdated of versions.slice(KEPT)) rmSync(outdated, { recursive: true, force: true });
  return copy;
}

function fingerprint(folder: string): string {
  const hash = createHash("sha256");
  for (const path of readdirSync(folder, { recursive: true, encoding: "utf8" }).sort()) {
    const { mtimeMs, size } = statSync(join(folder, path));
    hash.update(`${path}\0${size}\0${Math.floor(mtimeMs)}\n`);
  }
  return hash.digest("hex").slice(0, 16);
}
