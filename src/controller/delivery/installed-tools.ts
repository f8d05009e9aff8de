import { mkdirSync, readdirSync, symlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { lookAt } from "../base/paths.ts";
import { SourceLook } from "../workspace/folders/source-look.ts";
import { git } from "../workspace/git/git.ts";
import { records } from "../workspace/git/git-files.ts";
import type { ScratchCheckout } from "./scratch-checkout.ts";

/** The folders in which projects install the programs that their hooks run. */
const INSTALLED = ["node_modules", "vendor", ".venv", "venv"];
/** What tools write there while they run. In the checkout they begin anew, since the person's folder stays as it is. */
const WRITTEN = /^\.(?:cache|vite.*)$/;

/**
 * Lets the person's hooks find the tools that are installed in the person's folder, which no commit holds. Each of their
 * entries becomes a link, so that a hook installs and removes in the checkout alone.
 */
export async function linkInstalledTools(repoRoot: string, checkout: ScratchCheckout): Promise<void> {
  const list = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];
  const look = new SourceLook();
  for (const record of records(await git(repoRoot, list))) {
    const folder = record.replace(/\/$/, "");
    const [from, to] = [join(repoRoot, folder), join(checkout.path, folder)];
    const isInstalled = INSTALLED.includes(basename(folder)) && lookAt(from)?.isDirectory();
    if (!isInstalled || lookAt(to) || !look.isInOrdinaryFolder({ root: checkout.path, path: folder })) continue;
    mkdirSync(to);
    for (const name of readdirSync(from)) if (!WRITTEN.test(name)) symlinkSync(join(from, name), join(to, name));
  }
}
