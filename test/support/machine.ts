import { spawnSync } from "node:child_process";
import { existsSync, globSync } from "node:fs";
import { join } from "node:path";
import { describe, test } from "vitest";
import { findChromium } from "../../src/platform/loopback/find-chromium.ts";
import { canMakeCaselessDisk } from "./caseless-disk.ts";
import { findDockerEngine } from "./docker-engine.ts";
import { PATIENCE_MS } from "./patience.ts";
import { findRealAgent } from "./real-agents.ts";
import { canSleep } from "./sleeping-machine.ts";

const QUIETLY = { stdio: "ignore", timeout: PATIENCE_MS } as const;

/** Where MongoDB's shell is installed, and what its server is stood in for with. */
export const mongoShellFolder = process.env["TARN_TEST_MONGOSH_DIR"] ?? "/opt/tarnwick-mongosh";

const TOOLS = {
  "the package registry": () =>
    spawnSync("npm", ["view", "vite", "version", "--fetch-retries=0"], QUIETLY).status === 0,
  PostgreSQL: () => postgresPrograms() !== null && spawnSync("psql", ["--version"], QUIETLY).status === 0,
  MariaDB: () => spawnSync("sh", ["-c", "command -v mariadb-install-db"], QUIETLY).status === 0,
  "MongoDB's shell": () => existsSync(join(mongoShellFolder, "node_modules/.bin/mongosh")),
  Redis: () => spawnSync("redis-server", ["--version"], QUIETLY).status === 0,
  SQLite: () => spawnSync("sqlite3", ["-version"], QUIETLY).status === 0,
  "Python 3": () => spawnSync("python3", ["--version"], QUIETLY).status === 0,
  Chromium: () => findChromium() !== null,
  "Codex and Claude Code": () => findRealAgent("codex") !== null && findRealAgent("claude") !== null,
  "a Docker engine": () => findDockerEngine(),
  Caddy: () => spawnSync("caddy", ["version"], QUIETLY).status === 0,
  "the right to mount a disk": () =>
    process.platform === "linux" && spawnSync("unshare", ["--mount", "true"], QUIETLY).status === 0,
  "clocks that a test can move": canSleep,
  "a disk that ignores letter case": canMakeCaselessDisk,
};
type Tool = keyof typeof TOOLS;

/** The folder of the newest PostgreSQL server's programs, which Debian keeps off the path. */
export function postgresPrograms(): string | null {
  return globSync("/usr/lib/postgresql/*/bin").sort().at(-1) ?? null;
}

const found = new Map<Tool, boolean>();

export function has(tool: Tool): boolean {
  const answer = found.get(tool) ?? TOOLS[tool]();
  found.set(tool, answer);
  return answer;
}

/** In place of Vitest's `test` where each needs a program of the machine. */
export const testWith = (tool: Tool) => test.skipIf(!process.env["CI"] && !has(tool));

/** A group of tests that needs programs of the machine: skipped where one is missing, a failure in CI. */
export function describeWith(tools: Tool | Tool[], name: string, body: () => void): void {
  const needed = [tools].flat();
  const lacking = needed.find((tool) => !has(tool));
  if (!lacking) describe(name, body);
  else if (process.env["CI"])
    test(`${name}: this machine lacks ${lacking}`, () => Promise.reject(new Error(`No ${lacking}`)));
  else describe.skip(`${name} (lacks ${lacking})`, body);
}
