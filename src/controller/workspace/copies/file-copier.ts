import { createHash } from "node:crypto";
import type { BigIntStats, Stats } from "node:fs";
import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  fchmodSync,
  fstatSync,
  mkdirSync,
  openSync,
  readlinkSync,
  readSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { isClosed, isInCloud, READ_ORDINARY } from "../../base/paths.ts";
import type { SourceFile } from "../folders/source-look.ts";
import { identityOf, SourceLook } from "../folders/source-look.ts";
import { blobDigest } from "../git/blob-digest.ts";
import type { FileVersion } from "../records.ts";
import { ClonesAhead } from "./clones-ahead.ts";

/** A file to copy. */
export type CopyTask = {
  /** Where it goes, below the copy's root. */
  path: string;
  /** Null when only an earlier copy has it. */
  source: SourceFile | null;
  /** The file as an earlier copy has it, which holds as long as the source has its size and mode. */
  known: FileVersion | null;
  /** The Git object that may have the same content. */
  blob: string | null;
  /** Takes the file as it is just then, though somebody goes on writing it. */
  takesMoving?: boolean | undefined;
};

/** What became of a file. `identity` is that of the source, null where there was none. */
export type CopyResult = { identity: string | null } & (
  | { kind: "link"; target: string }
  /** `blob` is null when the content is not that Git object's. */
  | { kind: "file"; version: FileVersion; blob: string | null }
  | { kind: "absent" }
  /** The copy's file system takes the name for that of another file. */
  | { kind: "doubled" }
  /** It changed while it was read. */
  | { kind: "moving" }
  | { kind: "refused"; reason: string }
);

type CopiedFile = Extract<CopyResult, { kind: "file" }>;
type Transfer = { source: string; stat: Stats | BigIntStats; target: string; mode: number; cloner: Cloner };

export type FileCopierOptions = {
  filesPath: string;
  /** Where the contents are kept, each under its hash; null to keep none. */
  objectsPath: string | null;
  /** Where an earlier copy keeps its own. */
  knownObjectsPath: string | null;
  isStopped(): boolean;
  clonesAhead?: ClonesAhead | null;
};

const PIECE = 1_048_576;

/**
 * Copies files without waiting for anything, so it belongs on a thread of its own: with tens of thousands of small
 * files, waiting for each step takes several times as long as the steps.
 */
export class FileCopier {
  readonly #options: FileCopierOptions;
  readonly #buffer = Buffer.allocUnsafeSlow(PIECE);
  readonly #fromSource = new Cloner();
  readonly #withinData = new Cloner();
  readonly #madeFolders = new Set<string>();
  readonly #umask = process.umask();
  readonly #ahead: ClonesAhead | null;

  constructor(options: FileCopierOptions) {
    this.#options = options;
    // Elsewhere Node clones files itself.
    this.#ahead = options.clonesAhead ?? (process.platform === "darwin" ? new ClonesAhead() : null);
  }

  copy(tasks: readonly CopyTask[]): CopyResult[] {
    const look = new SourceLook();
    // Those that are empty get removed when the copy catches up with its source.
    this.#madeFolders.clear();
    this.#cloneAhead(tasks, look);
    const results = tasks.map((task) => {
      this.#assertRunning();
      const result = this.#copy(task, look);
      this.#ahead?.drop(join(this.#options.filesPath, task.path));
      return result;
    });
    this.#ahead?.finish();
    return results;
  }

  #cloneAhead(tasks: readonly CopyTask[], look: SourceLook): void {
    if (!this.#ahead) return;
    const { filesPath, objectsPath, knownObjectsPath } = this.#options;
    for (const { path, source, known } of tasks) {
      const target = join(filesPath, path);
      try {
        const stat = source && !known ? look.at(source) : null;
        if (!known && !stat) continue;
        const from = known ? join(knownObjectsPath!, known.hash) : join(source!.root, source!.path);
        if (this.#ahead.add({ from, target, objectsPath, stat })) this.#makeFolder(dirname(target));
      } catch {} // What keeps it from being copied is told when its turn comes.
    }
    this.#ahead.make();
  }

  #assertRunning(): void {
    if (this.#options.isStopped()) throw new Error("The copy was stopped.");
  }

  #copy({ path, source, known, blob, takesMoving }: CopyTask, look: SourceLook): CopyResult {
    const target = join(this.#options.filesPath, path);
    let identity: string | null = null;
    try {
      if (!source) {
        const isThere = known !== null && this.#reuse(known, target, null);
        return isThere ? { kind: "file", version: known, blob, identity } : { kind: "absent", identity };
      }
      const stat = look.at(source);
      if (!stat) return { kind: "absent", identity };
      identity = identityOf(stat);
      const full = join(source.root, source.path);
      if (stat.isSymbolicLink()) return { kind: "link", target: readlinkSync(full), identity };
      if (!stat.isFile()) return { kind: "refused", reason: "It is no ordinary file.", identity };
      if (known && this.#reuse(known, target, stat)) return { kind: "file", version: known, blob, identity };
      const read = this.#read(full, target, stat, { blob, takesMoving });
      return read ? { kind: "file", ...read, identity } : { kind: "moving", identity };
    } catch (error) {
      const { code, path: at } = error as NodeJS.ErrnoException;
      if (code === "EEXIST") return { kind: "doubled", identity };
      if (isInCloud(error)) {
        rmSync(target, { force: true });
        return { kind: "refused", reason: "It is in iCloud and not on this Mac.", identity };
      }
      if (source && at?.startsWith(source.root)) {
        if (isClosed(error)) return { kind: "refused", reason: "It could not be read.", identity };
        // It went, or something else took its place, since the look at it.
        if (code === "ENOENT" || code === "ENOTDIR" || code === "ELOOP") return { kind: "moving", identity };
      }
      throw error;
    }
  }

  /** Takes the content from an earlier copy. False when it is gone, or the source is not like it. */
  #reuse({ hash, mode }: FileVersion, target: string, stat: BigIntStats | null): boolean {
    if (stat && modeOf(stat) !== mode) return false;
    const source = join(this.#options.knownObjectsPath!, hash);
    const file = openIfPresent(source);
    if (file === null) return false;
    try {
      const object = fstatSync(file);
      if (stat && stat.size !== BigInt(object.size)) return false;
      const content = this.#transfer(file, { source, stat: object, target, mode, cloner: this.#withinData });
      this.#keepObject(hash, target, content);
      return true;
    } finally {
      closeSync(file);
    }
  }

  /** Copies a file and reads it for its hashes; null when it changed meanwhile, and is not to be taken then. */
  #read(
    source: string,
    target: string,
    stat: BigIntStats,
    { blob, takesMoving = false }: Pick<CopyTask, "blob" | "takesMoving">,
  ): Pick<CopiedFile, "version" | "blob"> | null {
    const file = openSync(source, READ_ORDINARY);
    try {
      const digest = createHash("sha256");
      const blobId = blob === null ? null : blobDigest(stat.size, blob);
      const mode = modeOf(stat);
      const content = this.#transfer(file, { source, stat, target, mode, cloner: this.#fromSource }, (piece) => {
        digest.update(piece);
        blobId?.update(piece);
      });
      if (identityOf(fstatSync(file, { bigint: true })) !== identityOf(stat)) {
        if (takesMoving) return { version: { hash: this.#keepCopied(target), mode }, blob: null };
        rmSync(target);
        return null;
      }
      const hash = digest.digest("hex");
      this.#keepObject(hash, target, content);
      return { version: { hash, mode }, blob: blobId?.digest("hex") === blob ? blob : null };
    } finally {
      closeSync(file);
    }
  }

  /**
   * Copies an open file, piece by piece unless the file system can clone it; `take` gets the pieces in any case. Answers
   * the content if it was read in one piece, which is valid until the next file.
   */
  #transfer(
    file: number,
    { source, stat, target, mode, cloner }: Transfer,
    take?: (piece: Buffer) => void,
  ): Buffer | null {
    this.#makeFolder(dirname(target));
    const isCloned = this.#ahead?.take(source, target, stat) || cloner.clone(source, target);
    const copy = isCloned ? null : openSync(target, "wx", mode);
    try {
      // A clone has all the permissions of its source, and from a new file the process takes some.
      if (copy === null && (Number(stat.mode) & 0o7777) !== mode) chmodSync(target, mode);
      if (copy !== null && (mode & this.#umask) !== 0) fchmodSync(copy, mode);
      if (isCloned && !take) return null;
      for (let length = 0; ; this.#assertRunning()) {
        const piece = this.#buffer.subarray(0, readSync(file, this.#buffer, 0, PIECE, null));
        take?.(piece);
        if (copy !== null) writeFileSync(copy, piece);
        length += piece.length;
        if (piece.length === 0 || length >= Number(stat.size)) return length === piece.length ? piece : null;
      }
    } finally {
      if (copy !== null) closeSync(copy);
    }
  }

  /** Keeps a copied file's content as it is there, whatever was read of its source, and gives its hash. */
  #keepCopied(copied: string): string {
    const file = openSync(copied, READ_ORDINARY);
    try {
      const digest = createHash("sha256");
      for (let length = -1; length !== 0; this.#assertRunning()) {
        length = readSync(file, this.#buffer, 0, PIECE, null);
        digest.update(this.#buffer.subarray(0, length));
      }
      const hash = digest.digest("hex");
      this.#keepObject(hash, copied, null);
      return hash;
    } finally {
      closeSync(file);
    }
  }

  /** Keeps a copied file's content under its hash, where another file may have put it already. */
  #keepObject(hash: string, copied: string, content: Buffer | null): void {
    if (this.#options.objectsPath === null) return;
    const path = join(this.#options.objectsPath, hash);
    if (this.#ahead?.keep(copied, path) || this.#ahead?.keepLater(copied, path)) return;
    try {
      if (this.#withinData.clone(copied, path)) return;
      if (content) writeFileSync(path, content, { flag: "wx", mode: 0o600 });
      else copyFileSync(copied, path, constants.COPYFILE_EXCL);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }

  #makeFolder(path: string): void {
    if (this.#madeFolders.has(path)) return;
    mkdirSync(path, { recursive: true });
    this.#madeFolders.add(path);
  }
}

/** Clones files where both paths are on one file system that can; found out by trying once. */
class Cloner {
  #works = true;

  /** False when the file has to be copied. */
  clone(source: string, target: string): boolean {
    if (!this.#works) return false;
    try {
      copyFileSync(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE);
    } catch (error) {
      if (!UNABLE_TO_CLONE.has((error as NodeJS.ErrnoException).code!)) throw error;
      this.#works = false;
    }
    return this.#works;
  }
}

const UNABLE_TO_CLONE = new Set(["ENOTSUP", "EOPNOTSUPP", "ENOSYS", "ENOTTY", "EXDEV", "EINVAL"]);

function openIfPresent(path: string): number | null {
  try {
    return openSync(path, READ_ORDINARY);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

function modeOf(stat: BigIntStats): number {
  return Number(stat.mode) & 0o777;
}
