import { LABEL_TIER, LABEL_TIER_KEY, LABEL_TIER_PROJECT, LABEL_TIER_SOURCE } from "../../adapters/docker/names.ts";
import type { DockerRunner } from "../../adapters/docker/runner.ts";
import type { ServiceVolumes } from "../../adapters/docker/workspace/service-volumes.ts";
import { kindOf } from "../../failure-text.ts";
import { lastUse } from "./tier-choice.ts";
import type { TierImage, TierImages } from "./tier-images.ts";
import { L2_DEPS } from "./tier-keys.ts";
import type { TierRecency } from "./tier-recency.ts";

/** How many images of each tier a project keeps: the one in use, and the one that threads may still start from. */
const TIER_KEEP_GENERATIONS = 2;
const REMOVE = { timeoutMs: 60_000 };

export type SweepScope = {
  /** Leaves the other tier alone, of which an image may be in the making. */
  tier?: "L1" | "L2";
  /** Leaves the images of other projects alone. */
  projectId?: string;
  /** The tag of an image that stays in any case. */
  keep?: string;
};

/** The images and volumes that went, and those that something still uses. */
export type SweepReport = { removed: string[]; blocked: string[] };

type SweepOptions = {
  docker: DockerRunner;
  images: TierImages;
  recency: TierRecency;
  serviceData: ServiceVolumes;
  projectExists(projectId: string): boolean;
  log(message: string): void;
};

/** Removes the images that newer ones replaced, and the service data that was kept for them. Never fails. */
export async function sweepTiers(
  options: SweepOptions,
  { endpoint }: { endpoint: string },
  scope: SweepScope = {},
): Promise<SweepReport> {
  const { docker, images, log, projectExists, recency, serviceData } = options;
  const report: SweepReport = { removed: [], blocked: [] };
  /** Without force, so that what a container uses stays. */
  const remove = async (reference: string) => {
    const { code } = await docker(["--host", endpoint, "image", "rm", reference], REMOVE);
    (code === 0 ? report.removed : report.blocked).push(reference);
  };
  try {
    const found = await images.list({ endpoint });
    for (const image of superseded(found, await recency.used(), scope, projectExists)) {
      if (image.tags.length === 0) await remove(image.id);
      for (const tag of image.tags) await remove(tag);
    }
    const isThere = ({ tags }: TierImage) => tags.some((tag) => !report.removed.includes(tag));
    const live = new Set(found.filter((image) => image.labels[LABEL_TIER] === "L2" && isThere(image)).map(ownerOf));

    // An image that is still to be saved has its data already.
    const data = scope.tier === "L1" ? [] : await serviceData.allKept(endpoint);
    for (const { name, projectId, key } of data) {
      // A thread whose container has the image may start its services only later, also when the project is gone.
      if (live.has(`${projectId} ${key}`) || (projectExists(projectId) && isElsewhere(projectId, scope))) continue;
      ((await serviceData.dropKept(endpoint, name)) ? report.removed : report.blocked).push(name);
    }
  } catch (error) {
    log(`The sandbox tier cleanup stopped (${kindOf(error)}).`);
  }
  const { removed, blocked } = report;
  if (removed.length > 0) await recency.forget(removed);
  if (removed.length + blocked.length > 0) {
    const inUse = blocked.length > 0 ? `, ${blocked.length} still in use` : "";
    log(`Reclaimed ${removed.length} superseded sandbox tier image(s) and data volume(s)${inUse}.`);
  }
  return report;
}

function isElsewhere(projectId: string | undefined, scope: SweepScope): boolean {
  return scope.projectId !== undefined && projectId !== scope.projectId;
}

function ownerOf({ labels }: TierImage): string {
  return `${labels[LABEL_TIER_PROJECT]} ${labels[LABEL_TIER_KEY]}`;
}

function superseded(
  images: readonly TierImage[],
  uses: ReadonlyMap<string, number>,
  scope: SweepScope,
  projectExists: (projectId: string) => boolean,
): TierImage[] {
  const isKept = ({ tags }: TierImage) => scope.keep !== undefined && tags.includes(scope.keep);
  const gone: TierImage[] = [];
  const generations = new Map<string, TierImage[]>();
  for (const image of images) {
    const { [LABEL_TIER]: tier = "", [LABEL_TIER_PROJECT]: projectId } = image.labels;
    if (!["L1", "L2", L2_DEPS].includes(tier) || !tier.startsWith(scope.tier ?? "")) continue;
    if (image.tags.length === 0 || (projectId && !projectExists(projectId))) gone.push(image);
    else if (isElsewhere(projectId, scope)) continue;
    // Earlier versions kept the project's files in one, too.
    else if (tier === "L1" && image.labels[LABEL_TIER_SOURCE]) gone.push(image);
    else if (tier === L2_DEPS) {
      if (!isKept(image)) gone.push(image);
    } else {
      const group = `${projectId} ${tier}`;
      generations.set(group, [...(generations.get(group) ?? []), image]);
    }
  }
  for (const group of generations.values()) {
    const usedAt = (image: TierImage) => lastUse(image, image.tags, uses);
    const newestFirst = group.sort((a, b) => Number(isKept(b)) - Number(isKept(a)) || usedAt(b) - usedAt(a));
    gone.push(...newestFirst.slice(TIER_KEEP_GENERATIONS));
  }
  return gone;
}
