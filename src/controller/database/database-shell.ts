import type { DbOp } from "#lib/db-browser/adapters/types.ts";
import { shellSingleQuote } from "#lib/db-browser/identifiers.ts";
import type { ContainerTarget, DockerOptions, DockerResult } from "#sandbox/adapters/docker/runner.ts";
import { DB_OUTPUT_MAX_BYTES } from "#shared/db-browser/types.ts";

/** What Docker gets beyond the client's own limit, for its way there and back. */
const DOCKER_GRACE_MS = 5_000;
const TIMED_OUT = 124;
/** `timeout` ends so when it had to use force, and also Docker when the container stops. */
const KILLED = 137;

export interface ClientLimits {
  timeoutMs: number;
  /** Of what it prints. */
  maxBytes?: number;
}

/** Runs client programs in the workspace's container. */
export interface DatabaseShell {
  /** Gives what the program printed. */
  exec(op: DbOp, limits: ClientLimits): Promise<string>;
  /** The same for two programs side by side, which takes little longer than one. */
  execBoth(ops: readonly [DbOp, DbOp], limits: ClientLimits): Promise<[string, string]>;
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
    super("The result is too large to show. Select fewer rows or columns of it in the console.");
  }
}

/** The statements and the URL with its password travel on standard input: no process list of this machine has them. */
export function databaseShell(
  docker: (args: readonly string[], options: DockerOptions) => Promise<DockerResult>,
  { container, endpoint }: ContainerTarget,
): DatabaseShell {
  async function run(script: string, { maxBytes = DB_OUTPUT_MAX_BYTES, timeoutMs }: ClientLimits): Promise<string> {
    const start = performance.now();
    const result = await docker(["--host", endpoint, "exec", "-i", "-w", "/workspace", container, "bash", "-s"], {
      input: script,
      timeoutMs: timeoutMs + DOCKER_GRACE_MS,
      maxBytes,
    });
    if (result.truncated) throw new OutputTooLarge();
    const isLate = performance.now() - start >= timeoutMs;
    if (result.code === TIMED_OUT || (result.code === KILLED && isLate))
      throw new Error("The query took too long and was cancelled.");
    if (result.code === KILLED)
      throw new Error("The database client was stopped before it answered. Look at the data before you try again.");
    if (result.code !== 0) throw new ClientFailed(result);
    return result.stdout;
  }

  return {
    exec: (op, limits) => run(`${commandOf(op, limits)}\n`, limits),
    async execBoth([one, other], limits) {
      const script = `exec 3< <({ ${commandOf(one, limits)}; } | base64 -w 0; exit \${PIPESTATUS[0]})
one=$!
${commandOf(other, limits)} || exit
echo
cat <&3
wait $one
`;
      const stdout = await run(script, limits);
      const end = stdout.lastIndexOf("\n");
      return [Buffer.from(stdout.slice(end + 1), "base64").toString(), stdout.slice(0, end)];
    },
  };
}

function commandOf({ argv, stdin }: DbOp, { timeoutMs }: ClientLimits): string {
  const limit = `timeout --signal=TERM --kill-after=2s ${Math.ceil(timeoutMs / 1_000)}s`;
  const command = argv.map(shellSingleQuote).join(" ");
  return `printf '%s' '${Buffer.from(stdin).toString("base64")}' | base64 -d | ${limit} ${command}`;
}
