import { execFile } from "node:child_process";
import { open } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { SYSTEM_FOLDERS } from "#lib/agent-engines/environment.ts";
import { timeLimit } from "#shared/time-limit.ts";

const COMMAND_TIMEOUT_MS = 2_000;
const LOG_HEAD_BYTES = 256 * 1_024;
/** How far apart the log and the system may put the start of one server. */
const LOG_START_TOLERANCE_MS = 10_000;

const VARIABLE = "OLLAMA_CONTEXT_LENGTH";

type ServerContextOptions = {
  /** The version of the server that runs. */
  version: string;
  port: number;
  env: Readonly<Record<string, string | undefined>>;
  platform: NodeJS.Platform;
};

/**
 * The context that the server gives to models which ask for none, or null when it cannot be told. Ollama has no question
 * for it: it is a setting of the system, or stands in the log of this very server.
 */
export async function serverContextLength({
  version,
  port,
  env,
  platform,
}: ServerContextOptions): Promise<number | null> {
  const ofSystem = platform === "darwin" ? await output("launchctl", ["getenv", VARIABLE]) : "";
  const setting = tokens(ofSystem) ?? tokens(env[VARIABLE]);
  if (setting !== null) return setting;
  const log = await readLogHead(join(env["HOME"] || homedir(), ".ollama/logs/server.log"));
  const startedAt = log && (platform === "darwin" || platform === "linux") ? await listenerStartedAt(port) : null;
  return log && startedAt !== null ? contextInLog(log, version, startedAt) : null;
}

/** What a server's log says of its context. It counts only when the log is that of the server that runs. */
export function contextInLog(log: string, version: string, serverStartedAt: number): number | null {
  const configuredAt = log.lastIndexOf('msg="server config"');
  if (configuredAt < 0) return null;
  const lines = log.slice(log.lastIndexOf("\n", configuredAt) + 1).split("\n");
  const listening = lines.map((line) => /msg="Listening on .*\(version ([^)]*)\)"/.exec(line)).find(Boolean);
  const loggedAt = Date.parse(/(?:^|\s)time=(\S+)/.exec(lines[0]!)?.[1] ?? "");
  if (listening?.[1] !== version || !(Math.abs(loggedAt - serverStartedAt) <= LOG_START_TOLERANCE_MS)) return null;
  const byMemory = lines.findLast((line) => line.includes('msg="vram-based default context"'));
  return (
    tokens(/OLLAMA_CONTEXT_LENGTH:(\d+)/.exec(lines[0]!)?.[1]) ??
    tokens(/default_num_ctx=(\d+)/.exec(byMemory ?? "")?.[1])
  );
}

/** When the one process that listens on a port was started; null when there is not just one. */
async function listenerStartedAt(port: number): Promise<number | null> {
  const listed = await output("lsof", ["-nP", `-iTCP:${port}`, "-sTCP:LISTEN", "-t"]);
  const [pid, ...others] = new Set(listed.split(/\s+/).filter((word) => /^\d+$/.test(word)));
  if (!pid || others.length > 0) return null;
  const startedAt = Date.parse((await output("ps", ["-o", "lstart=", "-p", pid])).replace(/\s+/g, " ").trim());
  return Number.isNaN(startedAt) ? null : startedAt;
}

/** What a program of the system prints; nothing when it fails. */
async function output(program: string, argv: readonly string[]): Promise<string> {
  try {
    const env = { PATH: SYSTEM_FOLDERS.join(":"), LC_ALL: "C" };
    return (await promisify(execFile)(program, argv, { signal: timeLimit(COMMAND_TIMEOUT_MS), env })).stdout;
  } catch {
    return "";
  }
}

async function readLogHead(path: string): Promise<string | null> {
  try {
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(LOG_HEAD_BYTES), 0, LOG_HEAD_BYTES, 0);
    return buffer.toString("utf8", 0, bytesRead);
  } catch {
    return null;
  }
}

function tokens(value: string | undefined): number | null {
  const count = Number(value?.trim() || Number.NaN);
  return Number.isSafeInteger(count) && count > 0 ? count : null;
}
