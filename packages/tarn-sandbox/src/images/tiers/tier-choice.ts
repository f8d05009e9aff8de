import {
  LABEL_TIER,
  LABEL_TIER_BASE,
  LABEL_TIER_ENV_FINGERPRINT,
  LABEL_TIER_HOST_OUTPUTS,
  LABEL_TIER_KEY,
  LABEL_TIER_LAYOUT,
  LABEL_TIER_SETUP_DIGEST,
  LABEL_TIER_TOOLCHAIN,
} from "../../adapters/docker/names.ts";
import type { Labels } from "../../adapters/docker/workspace/daemon.ts";
import type { L2Config } from "../../definition/plan/l2-config.ts";
import type { ForkChoice } from "../../sandboxes/dependencies.ts";
import type { TierImage } from "./tier-images.ts";
import type { SandboxArch } from "./tier-keys.ts";
import { L2_LAYOUT, LABEL_TIER_DATA, l1ImageTag, l2ImageTag, localL1Key, localL2Keys } from "./tier-keys.ts";

export type ForkRequest = {
  installationId: string;
  projectId: string;
  tools: readonly string[];
  arch: SandboxArch;
  /** The base image's id now; null when it is unknown. */
  baseId: string | null;
  /** When each tag was last used. */
  uses: ReadonlyMap<string, number>;
  /** How many volumes are kept beside each L2, by its key. */
  keptData: ReadonlyMap<string, number>;
  /** Absent when the project has nothing to bake. */
  l2?: { source: string; config: L2Config } | undefined;
};

type Candidate = { image: TierImage; tag: string };

/** When an image was last of use under one of its tags. */
export function lastUse({ createdAt }: TierImage, tags: readonly string[], uses: ReadonlyMap<string, number>): number {
  return Math.max(createdAt, ...tags.map((tag) => uses.get(tag) ?? 0));
}

/** Those of a tier whose tag is the one that their own key gives. */
function ofTier(images: readonly TierImage[], tier: "L1" | "L2", tagOf: (key: string) => string): Candidate[] {
  return images.flatMap((image) => {
    const { labels, tags } = image;
    const tag = tagOf(labels[LABEL_TIER_KEY] ?? "");
    return labels[LABEL_TIER] === tier && labels[LABEL_TIER_BASE] && tags.includes(tag) ? [{ image, tag }] : [];
  });
}

/** A project's L2s that a container can start from. */
export function bakedImages(
  images: readonly TierImage[],
  { installationId, projectId }: Pick<ForkRequest, "installationId" | "projectId">,
): Candidate[] {
  const baked = ofTier(images, "L2", (key) => l2ImageTag(installationId, projectId, key));
  return baked.filter(({ image }) => image.labels[LABEL_TIER_LAYOUT] === L2_LAYOUT);
}

/** Whether all is there that an L2's services stored. Without it they start empty, and what setups did to them is gone. */
export function hasItsData(labels: Labels, keptData: ForkRequest["keptData"]): boolean {
  return (keptData.get(labels[LABEL_TIER_KEY] ?? "") ?? 0) >= Number(labels[LABEL_TIER_DATA] ?? 0);
}

/**
 * Finds the image of a project that a new container has the least to do in; null when the base image is as good. One
 * that is out of date beats none: the next one may take minutes to build.
 */
export function chooseTier(
  images: readonly TierImage[],
  request: ForkRequest,
): (ForkChoice & { onBase: boolean }) | null {
  const { installationId, projectId, tools, arch, baseId, uses, keptData, l2 } = request;
  const onBase = ({ image }: Candidate) => baseId !== null && image.labels[LABEL_TIER_BASE] === baseId;
  const usedAt = ({ image, tag }: Candidate) => lastUse(image, [tag], uses);
  const best = (candidates: readonly Candidate[]): Candidate | undefined =>
    [...candidates].sort((a, b) => Number(onBase(b)) - Number(onBase(a)) || usedAt(b) - usedAt(a))[0];

  if (l2) {
    const keys = localL2Keys({ tools, arch, baseId, ...l2 });
    const baked = bakedImages(images, request);
    const alike = baked.filter(({ image }) => image.labels[LABEL_TIER_TOOLCHAIN] === keys.toolchain);
    const exact = alike.find((candidate) => onBase(candidate) && candidate.image.labels[LABEL_TIER_KEY] === keys.key);
    const found = exact ?? best(alike) ?? best(baked);
    if (found) {
      const { labels } = found.image;
      const hostOutputs = labels[LABEL_TIER_HOST_OUTPUTS];
      const stale = alike.includes(found) ? "source" : "config";
      return {
        tier: "L2",
        image: found.tag,
        onBase: onBase(found),
        setupDigest: (hasItsData(labels, keptData) && labels[LABEL_TIER_SETUP_DIGEST]) || null,
        envFingerprint: labels[LABEL_TIER_ENV_FINGERPRINT] ?? null,
        ...(hostOutputs && { hostOutputs }),
        ...(found !== exact && { stale }),
      };
    }
  }

  const { key } = localL1Key(tools, arch);
  const l1 = ofTier(images, "L1", (l1Key) => l1ImageTag(installationId, projectId, l1Key));
  const found = l1.find(({ image }) => image.labels[LABEL_TIER_KEY] === key);
  return found ? { tier: "L1", image: found.tag, onBase: onBase(found) } : null;
}
