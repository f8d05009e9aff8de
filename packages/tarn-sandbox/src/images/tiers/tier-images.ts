import { z } from "zod";
import { EngineApi } from "../../adapters/docker/engine-api.ts";
import {
  imageRepository,
  L2_DATA,
  LABEL_GENERATION,
  LABEL_INSTALLATION,
  LABEL_SERVICE,
  LABEL_TIER,
  LABEL_TIER_BASE,
  LABEL_TIER_HOST_OUTPUTS,
  LABEL_TIER_KEY,
  LABEL_TIER_PROJECT,
} from "../../adapters/docker/names.ts";
import type { Labels } from "../../adapters/docker/workspace/daemon.ts";
import { FILLING } from "../../adapters/docker/workspace/service-volumes.ts";
import { LOCAL_IMAGE_PREFIX } from "../../definition/plan/services-plan.ts";

/** An image of this installation. */
export type TierImage = {
  id: string;
  tags: string[];
  /** In milliseconds since the epoch. */
  createdAt: number;
  labels: Labels;
};

const labelsSchema = z
  .record(z.string(), z.string())
  .nullish()
  .transform((labels) => labels ?? {});
const imagesSchema = z.array(
  z.object({ Id: z.string(), RepoTags: z.array(z.string()).nullish(), Created: z.number(), Labels: labelsSchema }),
);
const volumesSchema = z.object({ Volumes: z.array(z.object({ Name: z.string(), Labels: labelsSchema })).nullable() });
const imageSchema = z.object({ Id: z.string(), Config: z.object({ Labels: labelsSchema }).nullish() });
const containerSchema = z.object({ Config: z.object({ Image: z.string() }) });

const TIMEOUT_MS = 20_000;

type Endpoint = { endpoint: string };

/** What a daemon tells of this installation's images. It asks the daemon itself, since threads wait for the answers. */
export class TierImages {
  readonly #installationId: string;
  readonly #baseImage: string;

  constructor(installationId: string, baseImage: string) {
    this.#installationId = installationId;
    this.#baseImage = baseImage;
  }

  /** Those of one project, or of all. Fails when Docker does not answer. */
  async list({ endpoint }: Endpoint, projectId?: string): Promise<TierImage[]> {
    const images = await this.#list(endpoint, [
      LABEL_TIER,
      ...(projectId ? [`${LABEL_TIER_PROJECT}=${projectId}`] : []),
    ]);
    return images.filter(({ labels }) => projectId === undefined || labels[LABEL_TIER_PROJECT] === projectId);
  }

  /**
   * The tags of all that was built here, for projects and for their services, and the ids of what has none. Fails when
   * Docker does not answer.
   */
  async listBuilt({ endpoint }: Endpoint): Promise<string[]> {
    return (await this.#list(endpoint, [])).flatMap(({ id, tags }) => (tags.length > 0 ? tags : [id]));
  }

  /** The ids of the kept outputs that an image still names. Fails when Docker does not answer. */
  async hostOutputs({ endpoint }: Endpoint): Promise<Set<string>> {
    const images = await this.#list(endpoint, [LABEL_TIER_HOST_OUTPUTS], true);
    return new Set(images.flatMap(({ labels }) => labels[LABEL_TIER_HOST_OUTPUTS] ?? []));
  }

  /** With `all` also those that only others are made from. */
  async #list(endpoint: string, labels: string[], all = false): Promise<TierImage[]> {
    const found = await ask(endpoint, `/images/json?all=${all}&${this.#owned(labels)}`);
    return imagesSchema.parse(found).flatMap(({ Id, RepoTags, Created, Labels }) => {
      const tags = ownTags(this.#installationId, { RepoTags, Labels });
      return tags ? [{ id: Id, tags, createdAt: Created * 1_000, labels: Labels }] : [];
    });
  }

  /** How many whole volumes are kept beside each L2 of a project, by its key. Fails when Docker does not answer. */
  async keptData({ endpoint }: Endpoint, projectId: string): Promise<Map<string, number>> {
    const labels = [`${LABEL_TIER}=${L2_DATA}`, `${LABEL_TIER_PROJECT}=${projectId}`];
    const { Volumes } = volumesSchema.parse(await ask(endpoint, `/volumes?${this.#owned(labels)}`));
    const names = new Set(Volumes?.map(({ Name }) => Name));
    const whole = (Volumes ?? []).filter(({ Name }) => !Name.endsWith(FILLING) && !names.has(Name + FILLING));
    const keys = whole.map(({ Labels }) => Labels[LABEL_TIER_KEY] ?? "");
    return new Map(
      Array.from(
        Map.groupBy(keys, (key) => key),
        ([key, volumes]) => [key, volumes.length],
      ),
    );
  }

  /** The filter that shows only this installation's objects with these labels. */
  #owned(labels: readonly string[]): string {
    const filters = JSON.stringify({ label: [`${LABEL_INSTALLATION}=${this.#installationId}`, ...labels] });
    return `filters=${encodeURIComponent(filters)}`;
  }

  /** Null for an image that is not there. Fails when Docker does not answer. */
  async labels({ endpoint }: Endpoint, image: string): Promise<Labels | null> {
    const found = await this.#inspect(endpoint, image);
    return found && (found.Config?.Labels ?? {});
  }

  /** The id of the base image; null while there is none. Fails when Docker does not answer. */
  async baseId({ endpoint }: Endpoint): Promise<string | null> {
    return (await this.#inspect(endpoint, this.#baseImage))?.Id ?? null;
  }

  async #inspect(endpoint: string, image: string) {
    const found = await ask(endpoint, `/images/${encodeURIComponent(image)}/json`);
    return found === null ? null : imageSchema.parse(found);
  }

  /** The id of the base image that a project's L1 was built on; null when the tag is not that L1. */
  async l1Base(location: Endpoint, tag: string, projectId: string, key: string): Promise<string | null> {
    const labels = await this.labels(location, tag);
    const expected = {
      [LABEL_INSTALLATION]: this.#installationId,
      [LABEL_TIER]: "L1",
      [LABEL_TIER_PROJECT]: projectId,
      [LABEL_TIER_KEY]: key,
    };
    const isIt = labels && Object.entries(expected).every(([name, value]) => labels[name] === value);
    return (isIt && labels[LABEL_TIER_BASE]) || null;
  }

  /** The image that a container was made from, by the name that it was given. */
  async ofContainer({ endpoint }: Endpoint, container: string): Promise<string | null> {
    const found = await ask(endpoint, `/containers/${encodeURIComponent(container)}/json`);
    return found === null ? null : containerSchema.parse(found).Config.Image;
  }
}

/**
 * The tags that an image has from this installation; null when it is not ours. What the person makes from our images, or
 * of our containers, has their labels too.
 */
export function ownTags(
  installationId: string,
  { RepoTags, Labels }: { RepoTags?: string[] | null | undefined; Labels: Labels },
): string[] | null {
  const isSnapshot = Labels[LABEL_GENERATION] !== undefined || Labels[LABEL_SERVICE] !== undefined;
  if (Labels[LABEL_INSTALLATION] !== installationId || isSnapshot) return null;
  const tags = (RepoTags ?? []).filter((tag) => tag !== "<none>:<none>");
  const own = tags.filter((tag) =>
    [`${imageRepository(installationId)}/`, LOCAL_IMAGE_PREFIX].some((prefix) => tag.startsWith(prefix)),
  );
  return own.length > 0 || tags.length === 0 ? own : null;
}

function ask(endpoint: string, path: string): Promise<unknown> {
  return new EngineApi(endpoint).find(path, TIMEOUT_MS);
}
