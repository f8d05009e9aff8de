import { ownContainers, ownedBy } from "../adapters/docker/names.ts";
import { checked, type DockerRunner } from "../adapters/docker/runner.ts";
import { L0_BASE_IMAGE } from "./base/base-image.ts";
import { TierImages } from "./tiers/tier-images.ts";

const LIST = { timeoutMs: 20_000 };
const REMOVE = { timeoutMs: 5 * 60_000 };

/**
 * Removes all that an installation has at a daemon, what its services stored included. Only images stay that somebody
 * else's containers use. Fails when more than that stays.
 */
export async function removeInstallation(
  docker: DockerRunner,
  { endpoint }: { endpoint: string },
  installationId: string,
): Promise<void> {
  const host = ["--host", endpoint];
  const removeAll = async (list: string[], removal: string[]) => {
    const found = (await checked(docker, [...host, ...list], LIST)).split("\n").filter(Boolean);
    if (found.length > 0) await checked(docker, [...host, ...removal, ...found], REMOVE);
  };
  await removeAll(["ps", "-aq", ...ownContainers(installationId)], ["rm", "-f"]);
  await removeAll(["network", "ls", "-q", ...ownedBy(installationId)], ["network", "rm"]);
  await removeAll(["volume", "ls", "-q", ...ownedBy(installationId)], ["volume", "rm"]);
  const images = await new TierImages(installationId, L0_BASE_IMAGE).listBuilt({ endpoint });
  for (const image of images) await docker([...host, "image", "rm", image], REMOVE);
}
