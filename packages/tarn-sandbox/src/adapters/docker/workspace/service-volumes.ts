import { randomUUID } from "node:crypto";
import { z } from "zod";
import { EngineApi } from "../engine-api.ts";
import {
  containerPrefix,
  keptVolumeName,
  L2_DATA,
  LABEL_INSTALLATION,
  LABEL_SERVICE,
  LABEL_TIER,
  LABEL_TIER_KEY,
  LABEL_TIER_PATH,
  LABEL_TIER_PROJECT,
  LABEL_TIER_SERVICE,
  LABEL_TIER_SERVICE_IMAGE,
  LABEL_WORKSPACE,
  ownContainers,
  ownedBy,
  serviceContainerName,
  serviceVolumeName,
} from "../names.ts";
import type { DockerOptions, DockerResult, DockerRunner } from "../runner.ts";
import { checked } from "../runner.ts";
import type { Labels } from "./daemon.ts";

const L2_DATA_COPY_SCRIPT = "cp -a /from/. /to/";
/** Ends the name of the volume that stands beside one which is not whole: it is being filled, or was filled badly. */
export const FILLING = "-seeding";
/** Ends the name of the volume that stands beside one on which its service was not yet seen to serve. */
const UNTRIED = "-untried";
/** Who ran longer has served, whether somebody looked or not. */
const FIRST_START_MS = 3 * 60_000;

const READ = { timeoutMs: 15_000 };
const LIST = { timeoutMs: 20_000 };
const CHANGE = { timeoutMs: 30_000 };
const KEEP = { timeoutMs: 5 * 60_000 };
const COPY = { timeoutMs: 15 * 60_000 };
const DROP = { timeoutMs: 60_000 };
const MAX_REASON = 300;

export type VolumeOwner = {
  /** The name of the workspace's container. */
  container: string;
  service: string;
  workspaceId: string;
};

/** A service's data as a project's image keeps it for the threads that start from there. */
export type KeptData = { projectId: string; key: string; service: string; path: string; image: string };

type Mount = { Type: string; Name?: string | undefined };

/** How a service's container ran last. */
export type ServiceRun = {
  /** Whether it served, or failed by itself; null when something cut it off, or nobody saw it. */
  outcome: "served" | "failed" | null;
  finishedAt: string | null;
};

type ServiceVolumesOptions = {
  docker: DockerRunner;
  installationId: string;
  /** Runs the copies. Without it new volumes start empty. */
  helperImage?: string | undefined;
  log(message: string): void;
};

const volumeSchema = z.object({ Labels: z.record(z.string(), z.string()).nullable() });

const listSchema = z.object({ Volumes: z.array(z.object({ Name: z.string(), CreatedAt: z.string() })).nullable() });

/** The volumes that hold what services store, so that their containers can be replaced. */
export class ServiceVolumes {
  readonly #options: ServiceVolumesOptions;

  constructor(options: ServiceVolumesOptions) {
    this.#options = options;
  }

  /**
   * Makes sure that the volume for a data path is there, and gives its mount. A new one may start from kept data. Where
   * that can't be had it starts empty, which `unseeded` is told.
   */
  async ensure(
    endpoint: string,
    owner: VolumeOwner,
    { path, unseeded }: { path: string; unseeded?: () => Promise<void> },
    seed: () => Promise<string | null> = async () => null,
  ): Promise<string> {
    const name = serviceVolumeName(owner.container, owner.service, path);
    const labels = this.#ofService(owner);
    const mount = `type=volume,src=${name},dst=${path}`;
    const found = await this.#inspect(endpoint, [name, name + FILLING]);
    const present = found.get(name);
    if (present && !hasLabels(present, labels))
      throw new Error(`A Docker volume named ${name} exists but is not this service’s; it was left alone.`);
    const wasCutOff = found.has(name + FILLING);
    if (present && !wasCutOff) return mount;

    const create = (volume: string) => this.#create(endpoint, volume, labels, owner);
    if (wasCutOff) await this.#discard(endpoint, name);
    // While it stands, nobody takes a part of the data for the whole.
    await create(name + FILLING);
    await create(name);
    const { helperImage, log } = this.#options;
    if (!helperImage) return mount;
    try {
      const kept = await seed();
      if (kept)
        await this.#copy(endpoint, { from: kept, to: name, image: helperImage, workspaceId: owner.workspaceId });
    } catch {
      log(`Could not seed ${owner.service}'s data from the sandbox's L2; it starts empty.`);
      await this.#discard(endpoint, name);
      await create(name);
      await unseeded?.();
    }
    return mount;
  }

  /** Tells that new data is all there: Docker has made the service's container, and copied what the image holds. */
  async filled(endpoint: string, owner: VolumeOwner, paths: readonly string[]): Promise<void> {
    const names = paths.map((path) => serviceVolumeName(owner.container, owner.service, path));
    const found = await this.#inspect(
      endpoint,
      names.map((name) => name + FILLING),
    );
    for (const name of names.filter((name) => found.has(name + FILLING))) {
      await this.#create(endpoint, name + UNTRIED, this.#ofService(owner), owner);
      await this.#checked(endpoint, ["volume", "rm", name + FILLING], CHANGE);
    }
  }

  /**
   * Learns from a service's last run whether its data is whole. False when it is made anew the next time: the service
   * ended its first start with an error and never served, as it does when the disk is full.
   */
  async judge(endpoint: string, owner: VolumeOwner, { finishedAt, outcome }: ServiceRun): Promise<boolean> {
    const labels = this.#ofService(owner);
    const createdAt = await this.#createdAt(endpoint, labels);
    let isWhole = true;
    for (const [untried, since] of createdAt) {
      if (!untried.endsWith(UNTRIED)) continue;
      const filling = untried.slice(0, -UNTRIED.length) + FILLING;
      // Below zero it ran on what lay there before.
      const triedMs = finishedAt === null ? 0 : Date.parse(finishedAt) - since;
      if (outcome === "served" || triedMs >= FIRST_START_MS) {
        // An earlier start may have failed for another reason. In this order, so that nobody makes good data anew.
        await this.#checked(endpoint, ["volume", "rm", "-f", filling, untried], CHANGE);
      } else if (createdAt.has(filling)) {
        isWhole = false;
      } else if (outcome === "failed" && triedMs >= 0) {
        await this.#create(endpoint, filling, labels, owner);
        isWhole = false;
      } else if (triedMs >= 0) {
        // The next start has to show.
        await this.#checked(endpoint, ["volume", "rm", "-f", untried], CHANGE);
        await this.#create(endpoint, untried, labels, owner);
      }
    }
    return isWhole;
  }

  /** When each volume with these labels was made, by Docker's clock. */
  async #createdAt(endpoint: string, labels: Labels): Promise<Map<string, number>> {
    const label = Object.entries(labels).map(([name, value]) => `${name}=${value}`);
    const filters = encodeURIComponent(JSON.stringify({ label }));
    const { Volumes } = listSchema.parse(await new EngineApi(endpoint).find(`/volumes?filters=${filters}`));
    return new Map(Volumes?.map(({ CreatedAt, Name }) => [Name, Date.parse(CreatedAt)]));
  }

  /** Whether a container's mount is one of the owner's volumes. */
  owns({ container, service }: VolumeOwner, mount: Mount): boolean {
    return mount.Type === "volume" && (mount.Name ?? "").startsWith(`${serviceContainerName(container, service)}-`);
  }

  /** Removes the volumes of a workspace and gives their names. */
  async removeWorkspace(
    endpoint: string,
    workspaceId: string,
    { timeoutMs = LIST.timeoutMs }: { timeoutMs?: number } = {},
  ): Promise<string[]> {
    const filter = [...ownedBy(this.#options.installationId), "--filter", `label=${LABEL_WORKSPACE}=${workspaceId}`];
    const { code, stdout } = await this.#docker(endpoint, ["volume", "ls", "-q", ...filter], { timeoutMs });
    return code === 0 ? this.#remove(endpoint, linesOf(stdout), timeoutMs) : [];
  }

  /** Removes the volumes of workspaces that are not kept. Docker keeps those that a container uses, for a later start. */
  async removeOrphans(endpoint: string, isKept: (workspaceId: string) => boolean): Promise<string[]> {
    const filter = [...ownedBy(this.#options.installationId), "--filter", `label=${LABEL_WORKSPACE}`];
    const format = `{{.Name}}\t{{.Label "${LABEL_WORKSPACE}"}}`;
    const { code, stdout } = await this.#docker(endpoint, ["volume", "ls", ...filter, "--format", format], LIST);
    if (code !== 0) return [];
    const orphans = linesOf(stdout).flatMap((line) => {
      const [name = "", workspaceId = ""] = line.split("\t");
      return workspaceId && isKept(workspaceId) ? [] : [name];
    });
    return this.#remove(endpoint, orphans, LIST.timeoutMs);
  }

  /** Copies what a service stored while a project's image was built. Fails when the copy is not whole. */
  async keep(
    endpoint: string,
    mount: Mount,
    data: KeptData,
    { buildId, image, signal }: { buildId: string; image: string; signal?: AbortSignal },
  ): Promise<void> {
    if (mount.Type !== "volume" || !mount.Name) return;
    const name = keptVolumeName(this.#options.installationId, data);
    const options = { ...KEEP, ...(signal && { signal }) };
    const labels = labelled(this.#keptLabels(data));
    // Forced, one that is not there is no failure. Data that is being copied from stays, and must not be written over.
    await this.#checked(endpoint, ["volume", "rm", "-f", name], options);
    // Both are found by their labels when the controller ends in between.
    for (const volume of [name + FILLING, name])
      await this.#checked(endpoint, ["volume", "create", ...labels, volume], options);
    await this.#copy(endpoint, { from: mount.Name, to: name, image, workspaceId: buildId }, signal);
    await this.#checked(endpoint, ["volume", "rm", name + FILLING], options);
  }

  /** The name of the volume that holds exactly this data; null when there is none. */
  async kept(endpoint: string, data: KeptData): Promise<string | null> {
    const name = keptVolumeName(this.#options.installationId, data);
    const found = await this.#inspect(endpoint, [name, name + FILLING]);
    const labels = found.get(name);
    return labels && !found.has(name + FILLING) && hasLabels(labels, this.#keptLabels(data)) ? name : null;
  }

  /** All kept data of this installation. */
  async allKept(endpoint: string): Promise<{ name: string; projectId: string; key: string }[]> {
    const owned = this.#ofTier();
    const filter = Object.entries(owned).flatMap(([label, value]) => ["--filter", `label=${label}=${value}`]);
    const { code, stdout } = await this.#docker(endpoint, ["volume", "ls", "-q", ...filter], LIST);
    if (code !== 0) return [];
    const found = await this.#inspect(endpoint, linesOf(stdout)).catch(() => new Map<string, Labels>());
    return [...found].flatMap(([name, labels]) =>
      hasLabels(labels, owned)
        ? [{ name, projectId: labels[LABEL_TIER_PROJECT] ?? "", key: labels[LABEL_TIER_KEY] ?? "" }]
        : [],
    );
  }

  async dropKept(endpoint: string, name: string): Promise<boolean> {
    const { code } = await this.#docker(endpoint, ["volume", "rm", name], DROP);
    if (code === 0) await this.#docker(endpoint, ["volume", "rm", name + FILLING], DROP);
    return code === 0;
  }

  #ofWorkspace(workspaceId: string): Labels {
    return { [LABEL_INSTALLATION]: this.#options.installationId, [LABEL_WORKSPACE]: workspaceId };
  }

  #ofService({ service, workspaceId }: VolumeOwner): Labels {
    return { ...this.#ofWorkspace(workspaceId), [LABEL_SERVICE]: service };
  }

  #ofTier(): Labels {
    return { [LABEL_INSTALLATION]: this.#options.installationId, [LABEL_TIER]: L2_DATA };
  }

  #keptLabels({ projectId, key, service, path, image }: KeptData): Labels {
    return {
      ...this.#ofTier(),
      [LABEL_TIER_PROJECT]: projectId,
      [LABEL_TIER_KEY]: key,
      [LABEL_TIER_SERVICE]: service,
      [LABEL_TIER_PATH]: path,
      [LABEL_TIER_SERVICE_IMAGE]: image,
    };
  }

  /** The labels of those volumes that are there. */
  async #inspect(endpoint: string, names: string[]): Promise<Map<string, Labels>> {
    const api = new EngineApi(endpoint);
    const read = async (name: string): Promise<[string, Labels][]> => {
      const found = await api.find(`/volumes/${encodeURIComponent(name)}`);
      return found === null ? [] : [[name, volumeSchema.parse(found).Labels ?? {}]];
    };
    return new Map((await Promise.all(names.map(read))).flat());
  }

  async #create(endpoint: string, volume: string, labels: Labels, { service }: VolumeOwner): Promise<void> {
    const { code, stderr } = await this.#docker(endpoint, ["volume", "create", ...labelled(labels), volume]);
    if (code === 0) return;
    const reason = stderr.split("\n").find((line) => line.trim()) ?? "";
    throw new Error(`Could not create the data volume for ${service}: ${reason.trim().slice(0, MAX_REASON)}`);
  }

  /** Ends the copy that may still fill the volume, and removes it. */
  async #discard(endpoint: string, name: string): Promise<void> {
    const { stdout } = await this.#docker(
      endpoint,
      ["ps", "-aq", ...ownContainers(this.#options.installationId), "--filter", `volume=${name}`],
      READ,
    );
    for (const container of linesOf(stdout)) await this.#docker(endpoint, ["rm", "-f", container]);
    // Forced, one that is not there is no failure.
    await this.#checked(endpoint, ["volume", "rm", "-f", name, name + UNTRIED], CHANGE);
  }

  async #copy(
    endpoint: string,
    { from, to, image, workspaceId }: { from: string; to: string; image: string; workspaceId: string },
    signal?: AbortSignal,
  ): Promise<void> {
    const name = `${containerPrefix(this.#options.installationId)}copy-${randomUUID()}`;
    const args = ["run", "--rm", "--pull=never", "--name", name, "--network", "none"];
    args.push(...labelled(this.#ofWorkspace(workspaceId)));
    args.push("--mount", `type=volume,src=${from},dst=/from,readonly`, "--mount", `type=volume,src=${to},dst=/to`);
    const command = [image, "sh", "-c", L2_DATA_COPY_SCRIPT];
    await this.#checked(endpoint, [...args, ...command], { ...COPY, ...(signal && { signal }) });
  }

  async #remove(endpoint: string, names: string[], timeoutMs: number): Promise<string[]> {
    const removed: string[] = [];
    for (const name of names) {
      const { code } = await this.#docker(endpoint, ["volume", "rm", name], { timeoutMs });
      if (code === 0) removed.push(name);
    }
    return removed;
  }

  #docker(endpoint: string, args: string[], options: DockerOptions = CHANGE): Promise<DockerResult> {
    return this.#options.docker(["--host", endpoint, ...args], options);
  }

  #checked(endpoint: string, args: string[], options: DockerOptions): Promise<string> {
    return checked(this.#options.docker, ["--host", endpoint, ...args], options);
  }
}

function labelled(labels: Labels): string[] {
  return Object.entries(labels).flatMap(([name, value]) => ["--label", `${name}=${value}`]);
}

function hasLabels(labels: Labels, expected: Labels): boolean {
  return Object.entries(expected).every(([name, value]) => labels[name] === value);
}

function linesOf(output: string): string[] {
  return output.split("\n").filter((line) => line.trim());
}
