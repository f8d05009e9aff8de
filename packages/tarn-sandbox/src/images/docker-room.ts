import { z } from "zod";
import { EngineApi } from "../adapters/docker/engine-api.ts";
import {
  LABEL_INSTALLATION,
  LABEL_TIER_PROJECT,
  LABEL_WORKSPACE,
  ownContainerNames,
} from "../adapters/docker/names.ts";
import { L0_BASE_IMAGE } from "./base/base-image.ts";
import { ownTags } from "./tiers/tier-images.ts";

/** What Tarnwick takes of Docker's disk, in bytes. */
export type DockerRoom = {
  /** The image that all installations share. */
  base: number;
  of(installationId: string): InstallationRoom;
};

export type InstallationRoom = {
  /** Its own images, with the data that is kept for new threads. */
  images: number;
  /** What containers wrote, and what their services stored. */
  workspaces: ReadonlyMap<string, number>;
};

/** Docker looks through all that it has. */
const TIMEOUT_MS = 120_000;

const Labels = z
  .record(z.string(), z.string())
  .nullish()
  .transform((labels) => labels ?? {});
const usageSchema = z.object({
  Images: z
    .array(z.object({ RepoTags: z.array(z.string()).nullish(), Labels, Size: z.number(), SharedSize: z.number() }))
    .nullable(),
  Containers: z.array(z.object({ Names: z.array(z.string()), Labels, SizeRw: z.number().default(0) })).nullable(),
  Volumes: z.array(z.object({ Labels, UsageData: z.object({ Size: z.number() }).nullish() })).nullable(),
});
type Usage = z.infer<typeof usageSchema>;

/** Fails when Docker does not tell. */
export async function dockerRoom(endpoint: string): Promise<DockerRoom> {
  const found = await new EngineApi(endpoint).find("/system/df?type=image&type=container&type=volume", TIMEOUT_MS);
  const usage = usageSchema.parse(found);
  const base = usage.Images?.find(({ RepoTags }) => RepoTags?.includes(L0_BASE_IMAGE))?.Size ?? 0;
  return { base, of: (installationId) => installationRoom(usage, installationId, base) };
}

function installationRoom(
  { Containers, Images, Volumes }: Usage,
  installationId: string,
  base: number,
): InstallationRoom {
  const isOurs = ({ Labels }: { Labels: Record<string, string> }) => Labels[LABEL_INSTALLATION] === installationId;
  const names = new RegExp(ownContainerNames(installationId));
  const containers = (Containers ?? []).filter(
    (container) => isOurs(container) && container.Names.some((name) => names.test(name)),
  );

  let images = imageBytes(Images ?? [], installationId, base);
  const workspaces = new Map<string, number>();
  const add = (workspaceId: string | undefined, bytes: number) => {
    if (workspaceId) workspaces.set(workspaceId, (workspaces.get(workspaceId) ?? 0) + bytes);
    else images += bytes;
  };
  for (const { Labels, SizeRw } of containers) add(Labels[LABEL_WORKSPACE], SizeRw);
  // Docker gives -1 for a volume that it can't measure.
  for (const { Labels, UsageData } of (Volumes ?? []).filter(isOurs))
    add(Labels[LABEL_WORKSPACE], Math.max(UsageData?.Size ?? 0, 0));
  return { images, workspaces };
}

/** Images share most of what they hold: all of them the base image, and those of a project its tools and files. */
function imageBytes(images: NonNullable<Usage["Images"]>, installationId: string, base: number): number {
  const own = images.filter((image) => ownTags(installationId, image));
  const shared = new Map<string, number>();
  let bytes = 0;
  for (const { Labels, SharedSize, Size } of own) {
    const project = Labels[LABEL_TIER_PROJECT] ?? "";
    shared.set(project, Math.max(shared.get(project) ?? 0, SharedSize - base));
    bytes += Size - Math.max(SharedSize, 0);
  }
  return shared.values().reduce((sum, size) => sum + size, bytes);
}
