import type { ContainerTarget, DockerResult, DockerRunner } from "../runner.ts";

const TIMEOUT_MS = 30_000;

/** Runs a script in a container that comes over standard input, so that nothing of it stands in a process list. */
export function runBash(
  docker: DockerRunner,
  { endpoint, container }: ContainerTarget,
  script: string,
  maxBytes: number,
): Promise<DockerResult> {
  const command = ["--host", endpoint, "exec", "-i", container, "bash", "--noprofile", "--norc", "-s"];
  return docker(command, { input: script, timeoutMs: TIMEOUT_MS, maxBytes });
}
