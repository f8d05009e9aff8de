import { shellSingleQuote } from "#lib/db-browser/identifiers.ts";
import type { ContainerTarget, DockerOptions, DockerResult } from "#sandbox/adapters/docker/runner.ts";
import { DB_OUTPUT_MAX_BYTES } from "#shared/db-browser/types.ts";

/** What Docker gets beyond the client's own limit, for its way there and back. */
const DOCKER_GRACE_MS = 5_000;
const TIMED_OUT = 124;
/** `timeout` ends so when it had to use force, and also Docker when the container stops. */
const KILLED = 137;

export interface ClientRun {
  argv: readonly string[];
  input: string;
  timeoutMs: number;
  maxBytes?: number | undefined;
}

/** Runs a client program in the workspace's container and gives what it printed. */
export interface DatabaseShell {
  exec(run: ClientRun): Promise<string>;
}

/** The client program said that it failed. */
export class ClientFailed extends Error {
  override readonly name = "ClientFailed";
  readonly output: string;

  constructor({ stdout, stderr }: { stdout: string; stderr: string }) {
    super("The database command failed.");
    this.output = stderr.trim() || stdout.trim();
  }
}

/** What the client printed was dropped. It may have done its work all the same. */
export class OutputTooLarge extends Error {
  constructor() {
    super("Result too large; reduce the page size.");
  }
}

/** The statements and the URL with its password travel on standard input: no process list of this machine has them. */
export function databaseShell(
  docker: (args: readonly string[], options: DockerOptions) => Promise<DockerResult>,
  { container, endpoint }: ContainerTarget,
): DatabaseShell {
  return {
    async exec({ argv, input, maxBytes = DB_OUTPUT_MAX_BYTES, timeoutMs }) {
      const start = performance.now();
      const command = argv.map(shellSingleQuote).join(" ");
      const data = Buffer.from(input).toString("base64");
      const limit = `timeout --signal=TERM --kill-after=2s ${Math.ceil(timeoutMs / 1_000)}s`;
      const result = await docker(["--host", endpoint, "exec", "-i", "-w", "/workspace", container, "bash", "-s"], {
        input: `printf '%s' '${data}' | base64 -d | ${limit} ${command}\n`,
        timeoutMs: timeoutMs + DOCKER_GRACE_MS,
        maxBytes,
      });
      if (result.truncated) throw new OutputTooLarge();
      const isLate = performance.now() - start >= timeoutMs;
      if (result.code === TIMED_OUT || (result.code === KILLED && isLate))
        throw new Error("The query took too long and was cancelled.");
      if (result.code === KILLED) throw new Error("The database client was stopped before it answered. Try again.");
      if (result.code !== 0) throw new ClientFailed(result);
      return result.stdout;
    },
  };
}
