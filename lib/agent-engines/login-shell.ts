import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { userInfo } from "node:os";
import { isAbsolute } from "node:path";
import { endGroup } from "#lib/runtime/end-group.ts";
import { NETWORK_VARIABLES } from "#lib/runtime/network-environment.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import {
  AGENT_FOLDERS,
  type Environment,
  providerAccountEnvironment,
  type SourceEnvironment,
  setVariables,
} from "./account-environment.ts";
import { searchFolders } from "./host-binaries.ts";

const CACHE_MS = 60_000;
const TIMEOUT_MS = 10_000;
const MAX_OUTPUT = 4 * 1_024 * 1_024;

/** Start-up files print greetings, so marks tell where the variables begin and end. */
const PRINT_VARIABLES = `printf %s "$TARN_SHELL_MARK"; /usr/bin/env -0; printf %s "$TARN_SHELL_MARK"`;

/** Where a Mac looks for the programs of those that no terminal started. */
const BARE_PATH = ["/usr/bin", "/bin", "/usr/sbin", "/sbin"];

/** What else than its search path an application from the Dock lacks. */
const OF_SHELL = [...NETWORK_VARIABLES, ...AGENT_FOLDERS];

let latest: { shell: string; at: number; answer: Promise<Environment | null> } | null = null;

/**
 * The wanted variables that the person's login shell has. Windows are not started from a shell, so what people set in
 * its start-up files is nowhere else. Without a shell there are none, and for one that takes too long what `late` gives.
 */
export async function readLoginShellVariables(
  names: readonly string[],
  source: SourceEnvironment,
  late: () => Environment = () => ({}),
): Promise<Environment> {
  const shell = [source["SHELL"], accountShell()].find((path) => path && isAbsolute(path)) ?? "/bin/zsh";
  const now = performance.now();
  if (latest?.shell !== shell || now - latest.at >= CACHE_MS) latest = { shell, at: now, answer: read(shell, source) };
  const asked = latest;
  const variables = await asked.answer;
  // The next time it may be faster.
  if (!variables && latest === asked) latest = null;
  return Object.fromEntries(Object.entries(variables ?? late()).filter(([name]) => names.includes(name)));
}

/** The folders in which a new terminal of the person looks for programs. */
export async function personPath(source: SourceEnvironment): Promise<string[]> {
  const { PATH } = await readLoginShellVariables(["PATH"], source);
  if (PATH) return PATH.split(":").filter(Boolean);
  const ofSystem = await readFile("/etc/paths", "utf8").catch(() => ""); // Only Macs have it.
  const folders = [...(source["PATH"] ?? "").split(":"), ...ofSystem.split("\n").map((line) => line.trim())];
  return [...new Set(folders)].filter(Boolean);
}

/**
 * Lets an application from the Dock find the programs that the person's terminals find, the way out of their network, and
 * their agents' sign-ins. Folders that are named from where a program runs are left out: a project could lay a git of its
 * own there.
 */
export async function completeEnvironment(env: NodeJS.ProcessEnv): Promise<void> {
  const own = searchFolders(env["PATH"]);
  const isFromDock = own.every((folder) => BARE_PATH.includes(folder));
  if (isFromDock) {
    const path = (await personPath(env)).filter(isAbsolute);
    Object.assign(env, { ...(await readLoginShellVariables(OF_SHELL, env)), ...setVariables(env) });
    env["PATH"] = path.join(":");
  } else env["PATH"] = own.join(":");
}

/** Null when it takes too long. */
async function read(shell: string, source: SourceEnvironment): Promise<Environment | null> {
  const mark = `__tarn_${randomUUID()}__`;
  // Among the variables is the mark's own, so the end is told by what stands before it.
  const end = `\0${mark}`;
  const output = await outputOf(shell, end, {
    ...providerAccountEnvironment("api", source),
    SHELL: shell,
    TERM: "dumb",
    PATH: "/usr/bin:/bin:/usr/sbin:/sbin",
    TARN_SHELL_MARK: mark,
  });
  if (output === null) return null;
  if (!output.includes(end)) return {};
  const printed = output.slice(output.indexOf(mark) + mark.length, output.lastIndexOf(end));
  const variables = printed.split("\0").map((entry) => /^([^=]+)=(.+)$/s.exec(entry)?.slice(1) ?? []);
  return Object.fromEntries(variables.filter(([name]) => name));
}

/** What the shell prints until `end`, or null when it takes too long. A program that it left behind is not waited for. */
async function outputOf(shell: string, end: string, env: Environment): Promise<string | null> {
  let output = "";
  let isLate = false;
  // In a session of its own an interactive shell cannot take the terminal from whoever started this process.
  const child = spawn(shell, ["-ilc", PRINT_VARIABLES], { env, stdio: ["ignore", "pipe", "ignore"], detached: true });
  const stop = () => {
    // What its start-up files left running may stay; what they still wait for would never end.
    if (output.includes(end)) child.kill("SIGKILL");
    else if (child.pid !== undefined) endGroup(child.pid);
    child.stdout.destroy();
  };
  const deadline = new TimeLimit(TIMEOUT_MS, () => {
    isLate = true;
    stop();
  });
  child.once("error", stop);
  try {
    for await (const chunk of child.stdout.setEncoding("utf8")) {
      output += chunk;
      if (output.includes(end) || output.length > MAX_OUTPUT) break;
    }
  } catch {
    // It was stopped. What it printed before counts.
  } finally {
    deadline.stop();
    stop();
  }
  return isLate && !output.includes(end) ? null : output;
}

function accountShell(): string | null {
  try {
    return userInfo().shell;
  } catch {
    return null; // The system does not know the account.
  }
}
