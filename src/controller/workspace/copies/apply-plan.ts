/*
 * Compares three versions of every changed path: the one in the checkpoint, the copy's and the one
 * in the person's folder. planApply takes the folder's standing, sends the changes through the
 * exclusion rules and then to a FolderComparison, and takes the standing again; verdicts count
 * only when both standings are equal. Each attempt gets its own FolderComparison, because that
 * object remembers which folders would end up empty. Verdicts carry no path, so planEntries joins
 * them to their changes before plan counts them.
 */
import { lstatSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { ApplyPlanEntry, ApplySide, ExclusionReason, FileChange, WorkspaceApplyPlan } from "#ipc/workspace.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import type { ListedChanges } from "../files/changes.ts";
import { startingVersion } from "../files/changes.ts";
import { currentSide, startingSide } from "../files/file-diff.ts";
import { lineHunks, overlap } from "../files/line-hunks.ts";
import { objectRoot } from "../files/object-root.ts";
import { workspaceIgnores } from "../folders/ignores.ts";
import { mapRepositories } from "../folders/layout.ts";
import type { EntryKind } from "../folders/walk.ts";
import { entryKind, walk } from "../folders/walk.ts";
import { commitOf } from "../git/branch-standing.ts";
import { ChangedWhileRead, lookInside } from "../git/file-content.ts";
import type { Checkpoint, FileVersion } from "../records.ts";
import { PLAIN_FOLDER, SYMLINK_MODE } from "../records.ts";
import type { ApplyProbe, ProbedFile } from "./apply-probe.ts";
import { matchesVersion, probeApplySide } from "./apply-probe.ts";
import { changeExclusions } from "./change-exclusions.ts";

/** Whether the folder that a copy was made from can be reached now. */
export type FolderAccess =
  { state: "available"; root: string } | { state: "missing" | "replaced" | "unreadable"; message: string };

export type ApplyPlanRequest = {
  copyRoot: string;
  checkpoint: Checkpoint;
  /** How the copy differs from what it started with. */
  changes: ListedChanges;
  /**
   * Asked before and after each attempt, so it has to look at the disk afresh. A remembered answer
   * would hide a folder that moved in between.
   */
  folder(): Promise<FolderAccess>;
  /** For tests that change the folder in the middle. */
  hooks?: { reading?(path: string): unknown };
};

export type ApplyPlan = Extract<WorkspaceApplyPlan, { status: "ok" }>;

const KEPT_CHANGING = "Your folder kept changing while it was being read. Try again in a moment.";

/**
 * Ties the hyphenated categories to the counter names in plan. A new category needs an entry here
 * and a zero there, or its count would become NaN.
 */
const COUNTED_AS = {
  clean: "clean",
  "already-applied": "alreadyApplied",
  conflict: "conflict",
  excluded: "excluded",
  "folder-missing": "folderMissing",
  unverified: "unverified",
} as const;

/** Tells what bringing a copy's changes to the person's folder would do there. It writes nothing. */
export async function planApply(request: ApplyPlanRequest): Promise<ApplyPlan> {
  const { copyRoot, checkpoint } = request;
  // Built once, outside the loop, so that both attempts and the fallback after them exclude the
  // same paths.
  const exclusionOf = changeExclusions(checkpoint, await workspaceIgnores(copyRoot, checkpoint));
  // A folder that moves while it is read is read once more.
  for (let attempt = 1; attempt <= 2; attempt++) {
    const standing = await folderStanding(request);
    const { folder, headChanged } = standing;
    // Without a reachable folder there is nothing to compare, and every change that isn't excluded
    // becomes folder-missing.
    const comparison = folder.state === "available" ? new FolderComparison(request, folder.root) : null;
    const entries = await planEntries(request, exclusionOf, (change) =>
      comparison ? comparison.verdictOn(change) : { category: "folder-missing" },
    );
    // Compares by value, since each call builds new objects. It notices a folder that moved or a
    // repository whose commit changed; a single file that changes while being read shows up as
    // ChangedWhileRead instead.
    if (!isDeepStrictEqual(await folderStanding(request), standing)) continue;
    return plan(request, entries, headChanged, folder.state === "available" ? { state: "available" } : folder);
  }
  // Neither attempt held still, so their verdicts are dropped. Exclusions don't depend on the
  // person's folder and stay as they are; the rest becomes unverified.
  const entries = await planEntries(request, exclusionOf, () => ({ category: "unverified", reason: "changing" }));
  return plan(request, entries, false, { state: "changing", message: KEPT_CHANGING });
}

type Conflict = Extract<ApplyPlanEntry, { category: "conflict" }>;
type ConflictHint = Conflict["hint"];

/** An entry without the change that it is about. */
type Verdict = ApplyPlanEntry extends infer Entry
  ? Entry extends ApplyPlanEntry
    ? Omit<Entry, "path" | "change">
    : never
  : never;

async function planEntries(
  { changes }: ApplyPlanRequest,
  exclusionOf: (path: string) => ExclusionReason | null,
  verdictOn: (change: FileChange) => Verdict | Promise<Verdict>,
): Promise<ApplyPlanEntry[]> {
  const slices = new TimeSlices();
  const entries: ApplyPlanEntry[] = [];
  for (const change of changes.files) {
    await slices.pause();
    const reason = exclusionOf(change.path);
    // The exclusion comes first, so an excluded change is not handed to verdictOn at all.
    const verdict: Verdict = reason ? { category: "excluded", reason } : await verdictOn(change);
    entries.push({ path: change.path, change: change.status, ...verdict } as ApplyPlanEntry);
  }
  return entries;
}

function plan(
  { changes }: ApplyPlanRequest,
  entries: ApplyPlanEntry[],
  headChanged: boolean,
  folder: ApplyPlan["folder"],
): ApplyPlan {
  // The six category counters add up to total. What the list left out goes to unchecked: with 1200
  // changes counted and 1000 listed, it is 200.
  const counts = {
    clean: 0,
    alreadyApplied: 0,
    conflict: 0,
    excluded: 0,
    folderMissing: 0,
    unverified: 0,
    total: entries.length,
    unchecked: changes.counts.total - entries.length,
    notCompared: changes.unverified,
  };
  for (const { category } of entries) counts[COUNTED_AS[category]]++;
  return { status: "ok", folder, headChanged, entries, counts, truncated: changes.truncated };
}

/** Where the folder is and, for its repositories, whether they are at the commits that the copy started from. */
async function folderStanding({ folder, checkpoint }: ApplyPlanRequest) {
  const access = await folder();
  // For an unreachable folder the commits stay empty, so two standings differ only by its state or
  // message.
  if (access.state !== "available") return { folder: access, commits: [], headChanged: false };
  // The top folder joins its repositories as one with the dir "", which join turns into the root
  // itself. Places without Git have no commit to compare and drop out.
  const repos = [{ dir: "", ...checkpoint }, ...checkpoint.repos].filter(({ head }) => head !== PLAIN_FOLDER);
  const commits = await mapRepositories(repos, ({ dir }) => commitOf(join(access.root, dir), "HEAD"));
  // Heads and commits are paired by index, which relies on mapRepositories keeping the order of
  // repos. One repository that moved is enough.
  return { folder: access, commits, headChanged: repos.some(({ head }, index) => head !== commits[index]) };
}

/** Compares the folder with a copy. */
class FolderComparison {
  readonly #request: ApplyPlanRequest;
  readonly #folderRoot: string;
  /**
   * Answers of #isEmptied by folder path. Where a file "a" replaces a folder, the changes "a",
   * "a/x" and "a/y" all ask about "a"; keeping the promise lets them share one walk.
   */
  readonly #emptied = new Map<string, Promise<boolean>>();

  constructor(request: ApplyPlanRequest, folderRoot: string) {
    this.#request = request;
    this.#folderRoot = folderRoot;
  }

  async verdictOn({ path }: FileChange): Promise<Verdict> {
    for (let attempt = 1; attempt <= 2; attempt++) {
      try {
        return await this.#compareWithParts(path);
      } catch (error) {
        // A failure costs this one change its verdict, not the whole plan. Only a file that
        // changed during the read is worth a second try.
        if (!(error instanceof ChangedWhileRead)) return { category: "unverified", reason: "unreadable" };
      }
    }
    return { category: "unverified", reason: "changing" };
  }

  /**
   * The same, but where a file took the place of a folder or the reverse, nothing goes unless what replaces it comes. Who
   * applies the plan has to delete first, with the folders that this leaves empty.
   */
  async #compareWithParts(path: string): Promise<Verdict> {
    const verdict = await this.#compare(path);
    if (verdict.category === "conflict") {
      const { hint, reason } = verdict;
      // Room can be made only for a file that is new in the copy. With a starting version, or
      // without a file in the copy, the conflict stands.
      if (hint.base.state !== "absent" || hint.copy.state !== "file") return verdict;
      // Two cases: the copy adds "a/b" where the folder has a file "a", which is fine if "a" is
      // itself a clean deletion; or it adds a file "a" where the folder has a directory "a", which
      // is fine if that directory is emptied.
      const isMadeRoom =
        reason === "folder-blocked"
          ? isDeletion(await this.#compare(obstacle(this.#folderRoot, path)!.path))
          : reason === "folder-directory" && (await this.#isEmptied(path));
      if (!isMadeRoom) return verdict;
      // The conflict's hint has size and mode but no hash, so the copy is probed again for it.
      const copy = await probeApplySide(this.#request.copyRoot, path);
      return { category: "clean", action: "create", copyHash: copy.state === "file" ? copy.hash : null };
    }
    // The reverse case: "a/b" is to be deleted, and the copy may now have something other than a
    // folder at "a".
    const replacing = isDeletion(verdict) ? obstacle(this.#request.copyRoot, path) : null;
    if (!replacing) return verdict;
    if (replacing.kind !== "file")
      return { category: "excluded", reason: replacing.kind === "symlink" ? "symlink" : "special-file" };
    // If anything in the folder stays, the new file can't take its place, so this deletion becomes
    // a conflict too.
    if (await this.#isEmptied(replacing.path)) return verdict;
    // A clean deletion means that a starting version exists and the folder still matches it. That
    // is why the assertion holds and why base can stand for the folder's side below.
    const base = await startingFile(this.#request.copyRoot, startingVersion(this.#request.checkpoint, path)!);
    return {
      category: "conflict",
      reason: "folder-directory",
      hint: { base, folder: base, copy: { state: "blocked" } },
    };
  }

  /** Whether all that lies in a folder of the person's is to be deleted. */
  #isEmptied(path: string): Promise<boolean> {
    let isEmptied = this.#emptied.get(path);
    if (!isEmptied) {
      isEmptied = this.#findEmptied(path);
      this.#emptied.set(path, isEmptied);
    }
    return isEmptied;
  }

  async #findEmptied(path: string): Promise<boolean> {
    const { entries, isComplete } = await walk(join(this.#folderRoot, path), () => false);
    // What the walk didn't see might be lost, so an incomplete one counts as not emptied.
    if (!isComplete) return false;
    for (const entry of entries) {
      if (entry.kind === "dir") continue;
      const file = `${path}/${entry.path}`;
      // A file that the checkpoint doesn't know can't be a deletion and is settled without reading
      // it. This calls #compare and not #compareWithParts, which would ask #isEmptied about this
      // same folder and wait for itself.
      if (!startingVersion(this.#request.checkpoint, file) || !isDeletion(await this.#compare(file))) return false;
    }
    return true;
  }

  async #compare(path: string): Promise<Verdict> {
    const { copyRoot, checkpoint, hooks } = this.#request;
    const base = startingVersion(checkpoint, path);
    const copy = await probeApplySide(copyRoot, path);
    const folder = await probeApplySide(this.#folderRoot, path, hooks?.reading);
    if (copy.state === "symlink" || base?.mode === SYMLINK_MODE) return { category: "excluded", reason: "symlink" };
    if (copy.state === "special") return { category: "excluded", reason: "special-file" };
    if (folder.state === "symlink") return { category: "excluded", reason: "folder-symlink" };
    if (folder.state === "special") return { category: "excluded", reason: "folder-special-file" };

    // Null when the copy has no file here: the path is absent, a directory or blocked.
    const version = copy.state === "file" ? copy : null;
    // With "1" at the start and "2" in the copy, a folder holding "2" is already applied, "1" is a
    // clean update and "3" a conflict. For a deletion, anything but a file in the folder counts as
    // done.
    if (version ? matchesVersion(folder, version) : folder.state !== "file") return { category: "already-applied" };
    if (matchesVersion(folder, base)) {
      const action = base ? (version ? "update" : "delete") : "create";
      return { category: "clean", action, copyHash: version?.hash ?? null };
    }
    return {
      category: "conflict",
      reason: conflictReason(folder, version),
      hint: {
        base: base ? await startingFile(copyRoot, base) : { state: "absent" },
        folder: sideOf(folder),
        copy: sideOf(copy),
        ...(base && folder.state === "file" && version && (await this.#changedLines(path, base))),
      },
    };
  }

  /** Where both sides changed a text; nothing when one of the three is none. */
  async #changedLines(path: string, base: FileVersion): Promise<Pick<ConflictHint, "lines">> {
    const { copyRoot } = this.#request;
    const sides = await Promise.all([
      startingSide(copyRoot, base),
      currentSide(this.#folderRoot, path),
      currentSide(copyRoot, path),
    ]);
    // Tested against null below and not for truth, so that an empty text still counts as one.
    const [start, folder, copy] = sides.map((side) => (typeof side?.content === "object" ? side.content.text : null));
    if (start == null || folder == null || copy == null) return {};
    const folderHunks = lineHunks(start, folder);
    const copyHunks = folderHunks && lineHunks(start, copy);
    if (!copyHunks) return {};
    // Both lists of hunks are taken against the same starting text, which makes their positions
    // comparable.
    const overlapping = overlap(folderHunks, copyHunks);
    return { lines: { folderHunks: folderHunks.length, copyHunks: copyHunks.length, overlapping } };
  }
}

function isDeletion(verdict: Verdict): boolean {
  return verdict.category === "clean" && verdict.action === "delete";
}

/** What is no folder on the way to a path; null when nothing is. */
function obstacle(root: string, path: string): { path: string; kind: EntryKind } | null {
  // For "a/b/c" this looks at "a" and then "a/b", but not at the path itself. A missing parent
  // ends the search with null, as nothing can lie below it.
  for (let end = path.indexOf("/"); end !== -1; end = path.indexOf("/", end + 1)) {
    const parent = path.slice(0, end);
    const found = lookInside(root, parent, (name) => entryKind(lstatSync(name)));
    if (found !== "dir") return found && { path: parent, kind: found };
  }
  return null;
}

function conflictReason(folder: ApplyProbe, copy: ProbedFile | null): Conflict["reason"] {
  if (folder.state === "directory") return "folder-directory";
  if (folder.state === "blocked") return "folder-blocked";
  // Same hash but, say, 0o600 against 0o644 gives "mode". "content" also covers a file that is
  // gone from the folder or that the copy deletes.
  return folder.state === "file" && copy && folder.hash === copy.hash ? "mode" : "content";
}

async function startingFile(copyRoot: string, { hash, mode }: FileVersion): Promise<ApplySide> {
  // The object's own size serves, as it is stored under the hash of its contents. If it is
  // missing, lstat fails and verdictOn reports the change as unreadable.
  const { size } = await lstat(join(objectRoot(copyRoot), hash));
  return { state: "file", size, mode };
}

/**
 * Drops the hash. The cast holds because #compare has returned for symlinks and special files
 * before it gets here.
 */
function sideOf(probe: ApplyProbe): ApplySide {
  return probe.state === "file"
    ? { state: "file", size: probe.size, mode: probe.mode }
    : ({ state: probe.state } as ApplySide);
}
