import type { DockerRunner } from "../adapters/docker/runner.ts";
import { LOCAL_IMAGE_PREFIX } from "../definition/plan/services-plan.ts";
import type { TierImages } from "./tiers/tier-images.ts";

const REMOVE = { timeoutMs: 60_000 };

/**
 * Removes the images that were built here for services, once no project names them, as after an update. `named` gives
 * those that projects name, or null when that can't be told. What a container uses stays. Fails when Docker does not answer.
 */
export async function removeOldServiceImages(
  { docker, images }: { docker: DockerRunner; images: TierImages },
  location: { endpoint: string },
  named: () => Promise<ReadonlySet<string> | null>,
): Promise<void> {
  const built = (await images.listBuilt(location)).filter((tag) => tag.startsWith(LOCAL_IMAGE_PREFIX));
  const needed = built.length > 0 ? await named() : null;
  if (!needed) return;
  for (const tag of built)
    if (!needed.has(tag)) await docker(["--host", location.endpoint, "image", "rm", tag], REMOVE);
}
