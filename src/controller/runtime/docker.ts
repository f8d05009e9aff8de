import { DOCKER_MISSING, DockerUnavailable, findDockerBinary } from "#sandbox/adapters/docker/docker-program.ts";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { dockerCommand } from "#sandbox/adapters/docker/runner.ts";

const MAX_SUMMARY = 90;

/** Docker's program on this machine, or null, and the one way to run it. */
export type MachineDocker = { readonly binary: string | null; run: DockerRunner };

/**
 * Finds Docker's program, unless it is given. As long as there is none every command looks again, since the person may
 * install it meanwhile, and else fails with what they can do.
 */
export function machineDocker(
  env: NodeJS.ProcessEnv,
  given?: string | null,
  find: (env: NodeJS.ProcessEnv) => string | null = findDockerBinary,
): MachineDocker {
  let binary = given ?? null;
  let runner = binary === null ? null : dockerCommand(binary, env);
  function look(): DockerRunner | null {
    if (runner || given === null) return runner;
    binary = find(env);
    runner = binary === null ? null : dockerCommand(binary, env);
    return runner;
  }
  look();

  const run: DockerRunner = Object.defineProperties(
    async (...call: Parameters<DockerRunner>) => {
      const found = look();
      if (!found) throw new DockerUnavailable(DOCKER_MISSING);
      return found(...call);
    },
    {
      inFlight: { get: () => runner?.inFlight ?? 0 },
      drain: {
        value: async (...limits: Parameters<DockerRunner["drain"]>) =>
          (await runner?.drain(...limits)) ?? { finished: 0, stopped: 0 },
      },
    },
  ) as DockerRunner;
  return {
    get binary() {
      return binary;
    },
    run: traced(run),
  };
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
