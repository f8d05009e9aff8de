import type { ContainerTarget, DockerRunner } from "../../adapters/docker/runner.ts";
import { sandboxFile } from "../../sandbox-file.ts";

const HYDRATE_MS = 10 * 60_000;
const SETUP_MS = 30_000;
const OUTPUT_BYTES = 16 * 1_024;
const MAX_REASON = 300;

/** A step in a container that was just made from an L2. Fails with what the step said last. */
export type ForkStep = (target: ContainerTarget, args?: readonly string[]) => Promise<void>;

/** Copies what the image's setup made into the workspace. What the workspace has stays. */
export function l2Hydrator(docker: DockerRunner): ForkStep {
  return forkStep(docker, "l2-hydrate.sh", HYDRATE_MS);
}

/** Has the image's setups count as done, but for those whose marks are given. */
export function l2KeepSetup(docker: DockerRunner): ForkStep {
  return forkStep(docker, "l2-keep-setup.sh", SETUP_MS);
}

/** Has every setup run again. */
export function l2ClearSetup(docker: DockerRunner): ForkStep {
  return forkStep(docker, "l2-clear-setup.sh", SETUP_MS);
}

function forkStep(docker: DockerRunner, file: string, timeoutMs: number): ForkStep {
  const script = sandboxFile(`images/bake/${file}`);
  return async ({ container, endpoint }, args = []) => {
    const command = ["--host", endpoint, "exec", container, "bash", "-c", script, "bash", ...args];
    const { code, stderr } = await docker(command, { timeoutMs, maxBytes: OUTPUT_BYTES });
    if (code !== 0) throw new Error((stderr.trim() || `exit ${code}`).slice(-MAX_REASON));
  };
}
