import { rm } from "node:fs/promises";
import { basename, dirname } from "node:path";
import type { DockerRunner } from "../runner.ts";

const REMOVAL_MS = 5 * 60_000;

/** Whom the person's files belong to, where a container makes them the root's instead; null where it does not matter. */
export function hostOwner(machine: Pick<NodeJS.Process, "platform" | "getuid" | "getgid"> = process): string | null {
  const user = machine.getuid?.();
  return machine.platform === "linux" && user ? `${user}:${machine.getgid!()}` : null;
}

/**
 * Removes a folder of this machine, and tells whether it is gone. With a helper, a container removes what containers
 * left there and this user may not delete.
 */
export async function removeTree(
  path: string,
  helper?: { docker: DockerRunner; endpoint: string; image: string },
): Promise<boolean> {
  const isGone = await remove(path);
  if (isGone || !helper) return isGone;
  const { docker, endpoint, image } = helper;
  const options = ["--rm", "--pull=never", "--network", "none"];
  const parent = ["--mount", `type=bind,source=${dirname(path)},target=/parent`];
  const removal = ["rm", "-rf", "--", `/parent/${basename(path)}`];
  // Whatever became of it, the folder tells.
  await docker(["--host", endpoint, "run", ...options, ...parent, image, ...removal], { timeoutMs: REMOVAL_MS }).catch(
    () => {},
  );
  return remove(path);
}

function remove(path: string): Promise<boolean> {
  return rm(path, { recursive: true, force: true }).then(
    () => true,
    () => false,
  );
}
