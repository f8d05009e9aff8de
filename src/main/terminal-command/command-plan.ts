import { accessSync, constants, existsSync, lstatSync, readlinkSync, statSync } from "node:fs";
import { dirname, join, resolve } from "node:path";

/** What the person types in a terminal. */
export const CLI_COMMAND = "tarn";
/** The only folder that is written to with an administrator's rights. */
export const ADMIN_DIR = "/usr/local/bin";
/** Where each copy of the application has its launcher. */
const APP_LAUNCHER = ".app/Contents/Resources/cli/bin/tarn";

const installDirs = (home: string) => [ADMIN_DIR, "/opt/homebrew/bin", join(home, ".local/bin"), join(home, "bin")];

/** What stands in a folder under the command's name. */
export type Existing = { kind: "link"; target: string; dangling: boolean } | { kind: "other" };
export type Probe = { writable: boolean; existing: Existing | null };

export type PlanInput = {
  /** The folders in which a new terminal of the person looks for programs. */
  path: readonly string[];
  home: string;
  launcher: string;
  probe(dir: string): Probe;
};

/** `shadowedBy` is another program of that name that a terminal finds first. */
type Placed = { link: string; shadowedBy: string | null };
export type LinkPlan = Placed & { action: "link"; admin: boolean; replaces: Existing | null };
export type InstallPlan =
  | (Placed & { action: "none" })
  | LinkPlan
  | (Placed & { action: "conflict"; admin: boolean; existing: string })
  | { action: "manual" };

/** Where the command should go. */
export function planInstall(input: PlanInput): InstallPlan {
  const { home, launcher, path, probe } = input;
  const candidates = installDirs(home)
    .filter((dir) => path.includes(dir))
    .map((dir) => ({ dir, ...probe(dir) }));
  const at = (dir: string): Placed => ({ link: join(dir, CLI_COMMAND), shadowedBy: shadowOf(input, dir) });

  const installed = candidates.find(({ existing }) => isLinkTo(existing, launcher));
  if (installed) return { action: "none", ...at(installed.dir) };
  const ours = candidates.find(({ existing }) => isOwnLink(existing));
  if (ours) return { action: "link", ...at(ours.dir), admin: !ours.writable, replaces: ours.existing };
  const free = candidates.find(({ writable }) => writable) ?? candidates.find(({ dir }) => dir === ADMIN_DIR);
  if (!free) return { action: "manual" };
  const { dir, existing, writable } = free;
  if (existing) return { action: "conflict", ...at(dir), admin: !writable, existing: describe(existing) };
  return { action: "link", ...at(dir), admin: !writable, replaces: null };
}

/** The links of any copy of the application, and what of that name is not the application's. */
export function planUninstall({ home, path, probe }: PlanInput) {
  const plan = { remove: [] as { link: string; admin: boolean }[], kept: [] as string[] };
  for (const dir of new Set([...installDirs(home), ...path])) {
    const { existing, writable } = probe(dir);
    const link = join(dir, CLI_COMMAND);
    if (isOwnLink(existing)) plan.remove.push({ link, admin: !writable });
    else if (existing) plan.kept.push(link);
  }
  return plan;
}

function shadowOf({ launcher, path, probe }: PlanInput, dir: string): string | null {
  const earlier = path.slice(0, Math.max(0, path.indexOf(dir)));
  const shadow = earlier.find((folder) => {
    const { existing } = probe(folder);
    return existing && !isLinkTo(existing, launcher);
  });
  return shadow === undefined ? null : join(shadow, CLI_COMMAND);
}

const isLinkTo = (existing: Existing | null, launcher: string) =>
  existing?.kind === "link" && existing.target === launcher;

const isOwnLink = (existing: Existing | null) => existing?.kind === "link" && existing.target.endsWith(APP_LAUNCHER);

function describe(existing: Existing): string {
  if (existing.kind === "other") return "a program that is not Tarnwick’s";
  return `a link to ${existing.target}${existing.dangling ? " (missing)" : ""}`;
}

/** What cannot be examined counts as nothing. */
export function probeDir(dir: string): Probe {
  return { writable: canWrite(dir), existing: existingAt(join(dir, CLI_COMMAND)) };
}

function existingAt(path: string): Existing | null {
  try {
    if (!lstatSync(path).isSymbolicLink()) return { kind: "other" };
    const target = resolve(dirname(path), readlinkSync(path));
    return { kind: "link", target, dangling: !existsSync(path) };
  } catch {
    return null;
  }
}

/** Whether a folder takes files, or can be made where it is missing. */
export function canWrite(dir: string): boolean {
  try {
    const isFolder = statSync(dir).isDirectory();
    accessSync(dir, constants.W_OK);
    return isFolder;
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT" && dir !== dirname(dir);
    return isMissing && canWrite(dirname(dir));
  }
}
