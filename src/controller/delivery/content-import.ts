import { constants } from "node:fs";
import { copyFile, mkdir, open, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { blobDigest } from "../workspace/git/blob-digest.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { GitWriter } from "./git-writer.ts";
import type { ScratchCheckout } from "./scratch-checkout.ts";

/** How much is handed to Git at once. */
const BATCH_BYTES = 33_554_432;
/** Small steps on the way need no files, and no delta is worth its time. */
const IMPORT = ["-c", "fastimport.unpackLimit=0", "fast-import", "--quiet", "--depth=0"];

type ContentImportOptions = {
  git: GitWriter;
  checkout: ScratchCheckout;
  /** An object id of the same repository. */
  knownId: string;
  what: string;
};

/**
 * Brings thousands of contents into a repository in a third of the time that Git needs to read them from files. Git
 * packs them in the checkout: if it ran out of room in the repository, it would leave there what has filled the disk.
 */
export class ContentImport {
  readonly #options: ContentImportOptions;
  readonly #objects: string;
  #batch: Buffer[] = [];
  #size = 0;

  constructor(options: ContentImportOptions) {
    this.#options = options;
    this.#objects = join(options.checkout.path, ".git/imported");
  }

  /** Gives the id under which the repository has the content in the end. */
  async add(content: Buffer): Promise<string> {
    this.#batch.push(Buffer.from(`blob\ndata ${content.length}\n`), Buffer.from(content), Buffer.from("\n"));
    this.#size += content.length;
    if (this.#size > BATCH_BYTES) await this.#pack();
    return blobDigest(content.length, this.#options.knownId).update(content).digest("hex");
  }

  async finish(): Promise<void> {
    await this.#pack();
    const from = join(this.#objects, "pack");
    const to = join(this.#options.checkout.objectsPath, "pack");
    await mkdir(to, { recursive: true });
    // Git looks for the index of a pack, so that comes last.
    const names = (await readdir(from))
      .filter((name) => /\.(?:pack|idx)$/.test(name))
      .sort()
      .reverse();
    // Git removes what is called so and was left behind.
    const drafts = names.map((name) => join(to, `tmp_${name}`));
    try {
      for (const [index, name] of names.entries()) await copyWhole(join(from, name), drafts[index]!);
      for (const [index, name] of names.entries()) await rename(drafts[index]!, join(to, name));
    } finally {
      for (const draft of drafts) await rm(draft, { force: true });
    }
  }

  async #pack(): Promise<void> {
    const { checkout, git, what } = this.#options;
    if (this.#batch.length === 0) return;
    await mkdir(join(this.#objects, "pack"), { recursive: true });
    const input = Buffer.concat(this.#batch);
    this.#batch = [];
    this.#size = 0;
    gitOk(await git(checkout.call(IMPORT, { input, env: { GIT_OBJECT_DIRECTORY: this.#objects } })), what);
  }
}

async function copyWhole(from: string, to: string): Promise<void> {
  await copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  await using file = await open(to);
  await file.sync();
}
