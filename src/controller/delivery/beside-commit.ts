import { mkdirSync, readdirSync, realpathSync, symlinkSync } from "node:fs";
import { basename, dirname, join, posix, relative } from "node:path";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { contains, lookAt } from "../base/paths.ts";
import { SourceLook } from "../workspace/folders/source-look.ts";
import { git } from "../workspace/git/git.ts";
import { records } from "../workspace/git/git-files.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { isAtOrBelow } from "../workspace/repo-paths.ts";
import { ensureParents, statCopy, streamCopyFile } from "./copy-files.ts";
import type { ScratchCheckout } from "./scratch-checkout.ts";

const PACKAGES = "node_modules";
/** The folders in which projects install the programs that their hooks run. */
const INSTALLED = [PACKAGES, "vendor", ".venv", "venv"];
/** What tools write there while they run. In the checkout they begin anew, since the person's folder stays as it is. */
const WRITTEN = /^\.(?:cache|vite.*)$/;
/** Holds entries of several packages. */
const SHARED = /^(?:@.+|\.bin)$/;

/** A larger one is data, and no part of a program. */
const LARGEST_LAID = 16 * 1024 * 1024;

/** A thread's copy of the repository. */
type HookedCopy = {
  repoRoot: string;
  copyRoot: string;
  checkpoint: Pick<Checkpoint, "untracked">;
  /** The paths that the copy changed. */
  changed?: readonly string[];
};

/** Lets the person's hooks find in a checkout what lies beside the commit elsewhere. */
export async function layBeside(checkout: ScratchCheckout, copy: HookedCopy): Promise<void> {
  await linkInstalledTools(checkout, copy);
  await layUncommitted(checkout, copy);
}

/**
 * Links the tools that are installed in the person's folder, which no commit holds, entry by entry, so that a hook installs
 * and removes in the checkout alone. Packages that only the thread's work needs so far come from the thread's copy, and so do
 * those of the repository's own that the thread changed.
 */
async function linkInstalledTools(checkout: ScratchCheckout, { repoRoot, copyRoot, changed = [] }: HookedCopy) {
  const list = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];
  const ignored = Array.from(records(await git(repoRoot, list)), (record) => record.replace(/\/$/, ""));
  const installed = ignored.filter(
    (path) =>
      INSTALLED.includes(basename(path)) &&
      lookAt(join(repoRoot, path))?.isDirectory() &&
      !lookAt(join(checkout.path, path)),
  );
  const shown = installed.map((folder) => join(repoRoot, folder));
  /** Where a link in the person's folder leads, when that is a package of the repository itself. */
  const targetOf = (entry: string) => {
    const target = lookAt(entry)?.isSymbolicLink() ? realpathOf(entry) : null;
    const path = target && contains(repoRoot, target) ? relative(repoRoot, target) : "";
    if (!path || path.split("/").some((name) => INSTALLED.includes(name))) return entry;
    if (changed.some((one) => isAtOrBelow(one, path))) return join(copyRoot, path);
    shown.push(target!);
    return entry;
  };
  for (const folder of installed) linkEntries({ from: repoRoot, to: checkout.path, folder, targetOf });

  const packages = [...records(await git(repoRoot, ["ls-files", "-z", "--", ":(glob)**/package.json"]))];
  const added = changed.filter((path) => basename(path) === "package.json");
  for (const path of new Set([...packages, ...added]))
    linkEntries({ from: copyRoot, to: checkout.path, folder: posix.join(dirname(path), PACKAGES) });
  await checkout.show(shown);
  await checkout.show([copyRoot], copyRoot);
}

type Linking = { from: string; to: string; folder: string; targetOf?: (entry: string) => string };

/** Links what the checkout does not have yet. */
function linkEntries({ from, to, folder, targetOf = (entry) => entry }: Linking): void {
  const look = new SourceLook();
  const isThere = look.isInOrdinaryFolder({ root: from, path: `${folder}/.` });
  if (!isThere || !look.isInOrdinaryFolder({ root: to, path: folder })) return;
  const target = join(to, folder);
  if (!lookAt(target)) mkdirSync(target);
  if (!lookAt(target)?.isDirectory()) return;
  const there = new Set(readdirSync(target));
  for (const name of inPinnedFolder(from, folder, () => readdirSync("."))) {
    const entry = join(from, folder, name);
    if (WRITTEN.test(name)) continue;
    if (SHARED.test(name) && lookAt(entry)?.isDirectory())
      linkEntries({ from, to, folder: `${folder}/${name}`, targetOf });
    else if (!there.has(name)) symlinkSync(targetOf(entry), join(target, name));
  }
}

/**
 * Lays files beside the commit that the person has not committed yet, as they lie beside it in the thread's copy: the
 * agent's work may need them.
 */
async function layUncommitted(checkout: ScratchCheckout, { copyRoot, checkpoint }: HookedCopy): Promise<void> {
  const laid: string[] = [];
  for (const path of checkpoint.untracked ?? []) {
    const [entry, target] = [statCopy(copyRoot, path), join(checkout.path, path)];
    if (entry.kind !== "file" || entry.stat.size > LARGEST_LAID || lookAt(target)) continue;
    ensureParents(checkout.path, path);
    await streamCopyFile(copyRoot, path, target, entry.stat.mode & 0o777);
    laid.push(path);
  }
  await checkout.ignore(laid);
}

function realpathOf(path: string): string | null {
  try {
    return realpathSync(path);
  } catch {
    return null; // It leads nowhere.
  }
}
