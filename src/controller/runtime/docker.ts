import { DOCKER_MISSING, DockerUnavailable, findDockerBinary } from "#sandbox/adapters/docker/docker-program.ts";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { dockerCommand } from "#sandbox/adapters/docker/runner.ts";

const MAX_SUMMARY = 90;

/** Docker's program on this machine, or null, and the one way to run it. */
export type MachineDocker = { binary: string | null; run: DockerRunner };

/** Finds Docker's program, unless it is given. Without one every command fails with what the person can do. */
export function machineDocker(env: NodeJS.ProcessEnv, binary = findDockerBinary(env)): MachineDocker {
  return { binary, run: traced(binary ? dockerCommand(binary, env) : withoutDocker()) };
}

function withoutDocker(): DockerRunner {
  const run = async () => {
    throw new DockerUnavailable(DOCKER_MISSING);
  };
  return Object.assign(run, { inFlight: 0, drain: async () => ({ finished: 0, stopped: 0 }) });
}

/** With `TARN_LOCAL_TIMING` set to 1, writes a line to standard error for each command. */
function traced(runner: DockerRunner): DockerRunner {
  if (process.env["TARN_LOCAL_TIMING"] !== "1") return runner;
  const run = async (...call: Parameters<DockerRunner>) => {
    const start = Date.now();
    try {
      return await runner(...call);
    } finally {
      process.stderr.write(`[docker] t=${start} ${Date.now() - start}ms ${summaryOf(call[0])}\n`);
    }
  };
  return Object.defineProperties(run as DockerRunner, Object.getOwnPropertyDescriptors(runner));
}

function summaryOf(args: readonly string[]): string {
  const words = args.filter((argument) => argument !== "--host" && !argument.startsWith("unix:"));
  return words.slice(0, 4).join(" ").slice(0, MAX_SUMMARY);
}
