import { randomUUID } from "node:crypto";
import { linkSync, lstatSync, readdirSync, renameSync, unlinkSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";

/**
 * Holds the files of a copy that the person's own took the place of, each in a folder of its name. It lies in the copy,
 * where agents are told to look for them.
 */
export const SET_ASIDE = ".tarn/set-aside";
/** Of one file. Some change with every prompt, on both sides. */
const MOST_SET_ASIDE = 10;

/** Brings files of the person's into a copy that a thread may be at work in, and loses none of the thread's. */
export class ReplacedFiles {
  /** The files whose version in the copy was taken out of its place, and is kept. */
  readonly setAside: string[] = [];
  readonly #copyRoot: string;
  readonly #stateDir: string;

  /** `stateDir` lies on the copy's disk, out of the thread's reach. */
  constructor(copyRoot: string, stateDir: string) {
    this.#copyRoot = copyRoot;
    this.#stateDir = stateDir;
  }

  /** Puts what is written to the draft at the path, as a whole. */
  async place(path: string, write: (draft: string) => Promise<unknown>, { keeps }: { keeps: boolean }): Promise<void> {
    await this.#withDraft(async (draft) => {
      await write(draft);
      if (keeps) await this.#keep(path);
      this.#at(path, (name) => renameSync(draft, name), { create: true });
    });
  }

  async remove(path: string): Promise<void> {
    await this.#keep(path);
    this.#at(path, unlinkSync);
  }

  async #keep(path: string): Promise<void> {
    await this.#withDraft((draft) => {
      const isFile = this.#at(path, (name) => {
        // A Mac links what a link leads to.
        if (!lstatSync(name).isFile()) return false;
        linkSync(name, draft);
        return true;
      });
      if (!isFile) return;
      const keep = () => {
        renameSync(draft, new Date().toISOString().replaceAll(":", "-"));
        const versions = readdirSync(".", { withFileTypes: true }).filter((entry) => !entry.isDirectory());
        const names = versions.map(({ name }) => name).sort();
        for (const name of names.slice(0, -MOST_SET_ASIDE)) unlinkSync(name);
      };
      inPinnedFolder(this.#copyRoot, join(SET_ASIDE, path), keep, { create: true });
      this.setAside.push(path);
    });
  }

  async #withDraft(work: (draft: string) => void | Promise<void>): Promise<void> {
    const draft = join(this.#stateDir, `draft-${randomUUID()}`);
    try {
      await work(draft);
    } finally {
      await rm(draft, { force: true });
    }
  }

  #at<Result>(path: string, change: (name: string) => Result, options?: { create: boolean }): Result {
    return inPinnedFolder(this.#copyRoot, dirname(path), () => change(basename(path)), options);
  }
}
