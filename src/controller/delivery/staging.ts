import { symlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { git as inspect } from "../workspace/git/git.ts";
import { dottedPaths, records, steersCheckout } from "../workspace/git/git-files.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { SYMLINK_MODE } from "../workspace/records.ts";
import type { CommitPlan, Write } from "./commit-plan.ts";
import { ContentImport } from "./content-import.ts";
import { ensureParents, readSmallCopyFile, removeInside, streamCopyFile } from "./copy-files.ts";
import { fileFingerprint, leftOutFingerprint, skippedFingerprint } from "./fingerprints.ts";
import type { GitWriter } from "./git-writer.ts";
import type { ScratchCheckout } from "./scratch-checkout.ts";

export const STAGING = "Staging the changes";

/** For fewer contents, Git keeps no packs. */
const IMPORTED_FROM = 100;
/** With one of these, Git stores something else than the bytes of the file. */
const CONVERTING = ["filter", "ident", "working-tree-encoding"];

type StagingOptions = {
  git: GitWriter;
  repoRoot: string;
  copyRoot: string;
  /** The commit before. */
  parent: string;
  plan: CommitPlan;
  checkout: ScratchCheckout;
};

/** Stages what is planned, apart from new files that the person's own rules ignore. */
export async function stageChanges(options: StagingOptions): Promise<void> {
  const { plan, checkout } = options;
  const staging = new Staging(options);
  // First, since a file may take the place of a folder, or the reverse.
  await staging.remove(plan.deletions);
  // These say how the others are treated.
  const isRule = ({ path }: Write) => steersCheckout(path) || basename(path) === ".gitignore";
  const rules = plan.writes.filter(isRule);
  await staging.write(rules);

  const ignored = await staging.ignored();
  for (const { path, entry } of plan.writes)
    if (ignored.has(path)) plan.skip(path, "ignored", leftOutFingerprint(entry));
  const others = plan.writes.filter((write) => !isRule(write) && !ignored.has(write.path));
  const isWorthImporting = !checkout.isFilled && others.length >= IMPORTED_FROM;
  const asFiles = isWorthImporting ? await staging.import(others) : others;
  await staging.write(asFiles);
  await staging.add([...rules.filter(({ path }) => !ignored.has(path)), ...asFiles]);
}

class Staging {
  readonly #options: StagingOptions;
  #areModesTracked: Promise<boolean> | null = null;

  constructor(options: StagingOptions) {
    this.#options = options;
  }

  async remove(paths: readonly string[]): Promise<void> {
    const { checkout } = this.#options;
    await this.#updateIndex(["--force-remove", "-z", "--stdin"], paths);
    if (checkout.isFilled) for (const path of paths) removeInside(checkout.path, path);
  }

  async add(writes: readonly Write[]): Promise<void> {
    const paths = writes.map(({ path }) => path);
    await this.#updateIndex(["--add", "--replace", "-z", "--stdin"], paths);
  }

  /** Puts files and links into the checkout, in the place of what is there. */
  async write(writes: readonly Write[]): Promise<void> {
    const { checkout, copyRoot, plan } = this.#options;
    const slices = new TimeSlices();
    for (const { path, entry } of writes) {
      await slices.pause();
      const target = join(checkout.path, path);
      if (checkout.isFilled) removeInside(checkout.path, path);
      ensureParents(checkout.path, path);
      if (entry.kind === "link") {
        symlinkSync(entry.target, target);
        plan.fingerprints[path] = skippedFingerprint(entry);
      } else {
        const { hash, mode } = await streamCopyFile(copyRoot, path, target, gitMode(entry.stat.mode) & 0o777);
        plan.fingerprints[path] = fileFingerprint(hash, mode);
      }
    }
  }

  /** Takes up contents without files for them. Answers what must be a file: large ones, and those that Git converts. */
  async import(writes: readonly Write[]): Promise<Write[]> {
    const { checkout, git, parent } = this.#options;
    const converted = await this.#converted(writes);
    const asFiles: Write[] = [];
    const entries: string[] = [];
    const contents = new ContentImport({ git, checkout, knownId: parent, what: STAGING });
    const slices = new TimeSlices();
    for (const write of writes) {
      await slices.pause();
      const content = converted.has(write.path) ? null : this.#plainContent(write);
      if (!content) {
        asFiles.push(write);
        continue;
      }
      const id = await contents.add(content);
      entries.push(`${(await this.#modeOf(write)).toString(8)} ${id}\t${write.path}`);
    }
    if (entries.length > 0) await contents.finish();
    await this.#updateIndex(["-z", "--index-info"], entries);
    return asFiles;
  }

  /** What Git stores for a link or a small file; null when that may be something else than its bytes. */
  #plainContent({ path, entry }: Write): Buffer | null {
    const { copyRoot, plan } = this.#options;
    if (entry.kind === "link") {
      plan.fingerprints[path] = skippedFingerprint(entry);
      return Buffer.from(entry.target);
    }
    const file = readSmallCopyFile(copyRoot, path);
    // Git may take other line ends.
    if (!file || file.content.includes("\r\n")) return null;
    plan.fingerprints[path] = fileFingerprint(file.hash, file.mode);
    return file.content;
  }

  async #modeOf({ entry, trackedMode }: Write): Promise<number> {
    if (entry.kind === "link") return SYMLINK_MODE;
    const mode = gitMode(entry.stat.mode);
    const isFile = trackedMode !== undefined && trackedMode !== SYMLINK_MODE;
    // On some disks every file can be run, and the repository says so.
    return isFile && trackedMode !== mode && !(await this.#tracksModes()) ? trackedMode : mode;
  }

  #tracksModes(): Promise<boolean> {
    this.#areModesTracked ??= inspect(this.#options.repoRoot, ["config", "--type=bool", "--get", "core.filemode"], {
      codes: [1],
    }).then((value) => value.trim() !== "false");
    return this.#areModesTracked;
  }

  /** The files that have an attribute with which Git converts them. */
  async #converted(writes: readonly Write[]): Promise<Set<string>> {
    const files = writes.filter(({ entry }) => entry.kind === "file").map(({ path }) => path);
    if (files.length === 0) return new Set();
    const listing = await this.#git(["check-attr", "-z", "--stdin", ...CONVERTING], files.join("\0"));
    const converted = new Set<string>();
    for (const [, path, value] of listing.matchAll(/([^\0]*)\0[^\0]*\0([^\0]*)\0/g))
      if (value !== "unspecified" && value !== "unset") converted.add(path!);
    return converted;
  }

  /** The new files that the person's own rules ignore, which may lie outside of the project. */
  async ignored(): Promise<Set<string>> {
    const { checkout, plan } = this.#options;
    const paths = plan.writes.filter(({ isNew }) => isNew).map(({ path }) => path);
    if (paths.length === 0) return new Set();
    if (!checkout.isFilled) {
      const rules = await this.#git(["ls-files", "-z", "--", ":(glob)**/.gitignore"]);
      // Those that changed are there already, which is no failure.
      if (rules)
        await this.#options.git(checkout.call(["checkout-index", "--quiet", "-z", "--stdin"], { input: rules }));
    }
    // It ends with 1 when none is.
    const ignored = await this.#git(["check-ignore", "-z", "--stdin"], dottedPaths(paths), [1]);
    return new Set(Array.from(records(ignored), (path) => path.slice("./".length)));
  }

  async #updateIndex(options: string[], records: readonly string[]): Promise<void> {
    if (records.length > 0) await this.#git(["update-index", ...options], records.join("\0"));
  }

  async #git(argv: string[], input?: string | Buffer, codes: readonly number[] = []): Promise<string> {
    const { checkout, git } = this.#options;
    const result = await git(checkout.call(argv, { whole: true, ...(input !== undefined && { input }) }));
    return codes.includes(result.exitCode!) ? result.stdout : gitOk(result, STAGING);
  }
}

function gitMode(mode: number): number {
  return mode & 0o111 ? 0o100755 : 0o100644;
}
