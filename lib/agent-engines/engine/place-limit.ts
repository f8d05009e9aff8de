import { execFile } from "node:child_process";
import { statSync } from "node:fs";
import { mkdir, readdir, realpath } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { delimiter, dirname, isAbsolute, join } from "node:path";
import { promisify } from "node:util";
import { timeLimit } from "#shared/time-limit.ts";
import type { GitAccess } from "./place-git-access.ts";

/** The system's program that keeps a command from writing elsewhere. */
export type WriteLimit = "bwrap" | "sandbox-exec";

/**
 * A command may write in the workspace and in these folders beside it, or in the scratch folder alone, and then it reaches
 * no network. Where folders are closed, it writes in the workspace and the scratch folder, reads of the closed ones only
 * what is shown, and reaches nothing but this machine's own address. What is hidden it never reaches.
 */
export type Allowance = { folder: string; hidden: readonly string[] } & (
  | ({ git: GitAccess } & SharedFolders)
  | { scratch: string }
  | Closed
);

/** What commands share with the person. */
export type SharedFolders = {
  writable: readonly string[];
  /** What the person starts programs from among these, so that commands only read it. */
  programs: readonly string[];
};

type Closed = { scratch: string; closed: readonly string[]; shown: readonly string[] };

/** Where package managers and compilers keep what they fetched and built, and no settings. Below the home folder. */
const TOOL_CACHES = [
  ".cache",
  ".npm",
  ...[".local/share/pnpm/store", ".pnpm-store", ".yarn/berry", ".bun/install/cache", ".deno"],
  ...[".cargo/registry", ".cargo/git", "go/pkg", ".swiftpm", ".cocoapods/repos", ".pub-cache"],
  ...[".gradle/caches", ".gradle/daemon", ".gradle/native", ".gradle/wrapper", ".m2/repository", ".ivy2/cache"],
  ...[".nuget/packages", ".gem", ".bundle/cache", ".composer/cache", ".hex", ".mix", ".stack", ".cabal/packages"],
  ...["Library/Caches", "Library/Developer/Xcode/DerivedData", "Library/pnpm/store"],
];

/**
 * The caches from which the person's next command starts programs, by the variables that name others. An agent's commands
 * get caches of their own.
 */
const PROGRAM_CACHES = {
  npm_config_cache: ".npm",
  COREPACK_HOME: ".cache/node",
  PRE_COMMIT_HOME: ".cache/pre-commit",
  UV_CACHE_DIR: ".cache/uv",
  HOMEBREW_CACHE: "Library/Caches/Homebrew",
};

const CACHE_FOLDERS = [".cache", "Library/Caches"];
/** What shells and editors keep there and run at their next start. */
const STARTED_FROM_CACHE = /^(?:p10k-.+|gitstatus|zsh|fish|prezto|antidote|starship|oh-my-posh|carapace|nvim)$/;

/** What commands need of /run, where else the sockets of services lie that would do their work without the limit. */
const KEPT_IN_RUN = [
  ...["systemd/resolve", "NetworkManager", "resolvconf", "nscd", "current-system", "wrappers"],
  ...["postgresql", "mysqld", "media", `user/${process.getuid?.()}/gnupg`],
].map((path) => `/run/${path}`);

let found: Promise<WriteLimit | null> | undefined;

/** Which limit holds on this machine: none where the program is missing, or the system forbids it. */
export function writeLimit(): Promise<WriteLimit | null> {
  found ??= probe(process.platform === "darwin" ? "sandbox-exec" : "bwrap");
  return found;
}

async function probe(limit: WriteLimit): Promise<WriteLimit | null> {
  const folder = await realpath(tmpdir());
  const allowance = {
    folder,
    git: { written: [folder], readOnly: [folder], forbidden: [join(folder, "tarn-forbidden")] },
    writable: [folder],
    programs: [join(folder, "tarn-programs")],
    hidden: [join(folder, "tarn-hidden")],
  };
  const [program, ...args] = limitedCommand(limit, allowance, ["/usr/bin/true"]);
  return promisify(execFile)(program!, args, { signal: timeLimit(10_000) }).then(
    () => limit,
    () => null,
  );
}

/**
 * The temporary folders and tool caches of this machine, where commands may write beside the workspace. Some of them hold
 * folders of the person's `PATH`, and `caches` with programs.
 */
export async function sharedFolders(
  { HOME: home = homedir(), PATH = "" }: NodeJS.ProcessEnv,
  caches: readonly string[] = [],
): Promise<SharedFolders> {
  const temporary = tmpdir();
  const wanted = [temporary, "/tmp", "/var/tmp", ...TOOL_CACHES.map((cache) => join(home, cache))];
  // macOS has a cache folder beside each person's temporary one.
  if (process.platform === "darwin") wanted.push(join(dirname(await realpath(temporary)), "C"));
  // A tool would make these at its first use, which Bubblewrap forbids: it knows only folders that are there.
  else
    for (const cache of [".cache", ".npm", ...TOOL_CACHES.filter((path) => path.split("/").length === 2), ...caches])
      await mkdir(join(home, cache)).catch(() => {});
  const writable = await resolved(wanted);
  const kept = CACHE_FOLDERS.map(async (folder) => {
    const names = await readdir(join(home, folder)).catch(() => []);
    return names.filter((name) => STARTED_FROM_CACHE.test(name)).map((name) => join(home, folder, name));
  });
  const started = await resolved([
    ...PATH.split(delimiter).filter(isAbsolute),
    ...caches.map((path) => join(home, path)),
    ...(await Promise.all(kept)).flat(),
  ]);
  const programs = started.filter((path) => writable.some((folder) => path === folder || isIn(folder, path)));
  return {
    writable: [...new Set([...writable, ...programs.flatMap((path) => foldersAbove(path, writable))])],
    programs,
  };
}

/** Between a writable folder and one in it. As mounts of their own they can't be moved away to make room for others. */
function foldersAbove(path: string, writable: readonly string[]): string[] {
  const above = dirname(path);
  return writable.some((folder) => isIn(folder, above)) ? [...foldersAbove(above, writable), above] : [];
}

async function resolved(paths: readonly string[]): Promise<string[]> {
  return [...new Set(await Promise.all(paths.map((path) => realpath(path).catch(() => path))))];
}

/** The same for an agent's commands, with the variables that name their own caches. */
export async function agentFolders(env: NodeJS.ProcessEnv): Promise<SharedFolders & { env: Record<string, string> }> {
  const own = Object.keys(PROGRAM_CACHES).map((name) => {
    return [name, join(env["HOME"] ?? homedir(), ".cache/tarnwick", name.toLowerCase())];
  });
  return { ...(await sharedFolders(env, Object.values(PROGRAM_CACHES))), env: Object.fromEntries(own) };
}

/** The command that runs another one under the limit. */
export function limitedCommand(limit: WriteLimit, allowance: Allowance, command: string[]): string[] {
  return limit === "bwrap" ? inBubblewrap(allowance, command) : inSeatbelt(allowance, command);
}

function inBubblewrap(allowance: Allowance, command: string[]): string[] {
  const view = ["--ro-bind", "/", "/", "--dev", "/dev", "--proc", "/proc", "--ro-bind-try", "/proc/sys", "/proc/sys"];
  // Who runs as root could else mount everything anew, or above have the kernel start programs.
  const base = ["bwrap", ...view, "--unshare-pid", "--die-with-parent", "--cap-drop", "ALL"];
  const bind = (kind: string) => (path: string) => [kind, path, path];
  const { folder } = allowance;
  if ("closed" in allowance) {
    const { closed, hidden, scratch, shown } = allowance;
    return [
      ...[...base, "--unshare-net", "--tmpfs", "/run", "--bind", scratch, "/tmp"],
      ...closed.flatMap((path) => ["--tmpfs", path]),
      // All others are there anyway.
      ...shown
        .filter((path) => [...closed, "/tmp", "/run"].some((over) => isIn(over, path)))
        .flatMap(bind("--ro-bind-try")),
      ...hidden.flatMap(hide),
      ...bind("--bind")(folder),
      ...closed.flatMap((path) => ["--remount-ro", path]),
      ...["--", ...command],
    ];
  }
  if ("scratch" in allowance) {
    const shown = ["--tmpfs", "/run", "--bind", allowance.scratch, "/tmp", ...bind("--ro-bind")(folder)];
    return [...base, "--unshare-net", ...shown, ...allowance.hidden.flatMap(hide), "--", ...command];
  }
  const { git, programs, writable } = allowance;
  const [around, beside] = hiddenPaths(allowance);
  const agent = process.env["SSH_AUTH_SOCK"];
  const kept = agent?.startsWith("/run/") ? [...KEPT_IN_RUN, agent] : KEPT_IN_RUN;
  return [
    ...base,
    ...["--tmpfs", "/run", ...kept.flatMap(bind("--ro-bind-try"))],
    ...writable.flatMap(bind("--bind-try")),
    ...programs.flatMap(bind("--ro-bind-try")),
    ...around.flatMap(hide),
    ...[...git.written.filter((path) => !isIn(folder, path)), folder].flatMap(bind("--bind")),
    // As a mount of its own it cannot be moved away to make room for another one.
    ...git.written.filter((path) => isIn(folder, path)).flatMap(bind("--bind")),
    ...git.readOnly.flatMap(bind("--ro-bind")),
    ...beside.flatMap(hide),
    "--",
    ...command,
  ];
}

/** What is hidden: first the folders that the workspace itself lies in, which stays visible. */
function hiddenPaths({ folder, hidden }: Allowance): [around: string[], beside: string[]] {
  return [hidden.filter((path) => isIn(path, folder)), hidden.filter((path) => !isIn(path, folder))];
}

/** Lays nothing over a path. What is not there needs no hiding. */
function hide(path: string): string[] {
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status) return [];
  return status.isDirectory() ? ["--tmpfs", path] : ["--ro-bind", "/dev/null", path];
}

/** They hand out what the keychain holds, such as the login that GitHub's program keeps there. */
const KEYCHAIN = ["com.apple.SecurityServer", "com.apple.securityd.xpc"].map((name) => `(global-name "${name}")`);

/** By them a command would have the system start programs outside of the limit, or lay other folders over its own. */
const WAYS_OUT = ["lsopen", "appleevent-send", "job-creation", "file-mount", "file-mount-update", "file-unmount"];

const isIn = (folder: string, path: string) => path.startsWith(`${folder}/`);

function inSeatbelt(allowance: Allowance, command: string[]): string[] {
  const names: string[] = [];
  // Paths go in as parameters, since a profile would read some of their characters differently.
  const rule = (action: string, filter: string) => (path: string) => {
    names.push(path);
    return `(${action} (${filter} (param "P${names.length - 1}")))`;
  };
  const devices = ["null", "zero", "tty", "stdout", "stderr", "dtracehelper", "ptmx"].map(
    (name) => `(literal "/dev/${name}")`,
  );
  const profile = [
    "(version 1)",
    "(allow default)",
    // A profile that names what a version of macOS does not know would not hold at all.
    ...WAYS_OUT.map((operation) => `(if (defined? '${operation}) (deny ${operation}))`),
    "(deny file-write*)",
    `(allow file-write* ${devices.join(" ")} (regex #"^/dev/ttys") (subpath "/dev/fd"))`,
  ];
  const hide = rule("deny file-read* file-write* network-outbound", "subpath");
  if ("closed" in allowance) {
    const { closed, folder, hidden, scratch, shown } = allowance;
    profile.push(
      "(deny network*)",
      // Servers of tests mostly listen at every address.
      '(allow network-bind network-inbound (local ip "*:*"))',
      '(allow network-outbound (remote ip "localhost:*"))',
      `(deny mach-lookup ${KEYCHAIN.join(" ")})`,
      // Programs look at each folder on the way to a file.
      ...closed.map(rule("deny file-read-data", "subpath")),
      ...shown.map(rule("allow file-read-data", "subpath")),
      ...hidden.map(hide),
      ...[folder, scratch].map(rule("allow file-read* file-write* network*", "subpath")),
    );
  } else if ("scratch" in allowance) {
    const { hidden, scratch } = allowance;
    profile.push("(deny network*)", rule("allow file-write*", "subpath")(scratch), ...hidden.map(hide));
  } else {
    const { folder, git, programs, writable } = allowance;
    const [around, beside] = hiddenPaths(allowance);
    profile.push(
      ...writable.map(rule("allow file-write*", "subpath")),
      ...programs.map(rule("deny file-write*", "subpath")),
      ...writable.map(rule("deny file-write-unlink", "literal")),
      // Programs look at each folder on the way to a file.
      ...around.map(rule("deny file-read-data file-write* network-outbound", "subpath")),
      ...(around.length > 0 ? [folder, ...git.readOnly].map(rule("allow file-read-data", "subpath")) : []),
      ...[...git.written, folder].map(rule("allow file-write*", "subpath")),
      ...git.written.map(rule("deny file-write-unlink", "literal")),
      ...git.readOnly.map(rule("deny file-write*", "subpath")),
      ...git.forbidden.map(rule("deny file-write*", "literal")),
      ...beside.map(hide),
    );
  }
  const parameters = names.flatMap((path, index) => ["-D", `P${index}=${path}`]);
  return ["sandbox-exec", ...parameters, "-p", profile.join("\n"), ...command];
}
