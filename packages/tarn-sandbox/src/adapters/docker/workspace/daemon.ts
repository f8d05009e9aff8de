import { z } from "zod";
import { EngineApi, engineFailure } from "../engine-api.ts";
import {
  LABEL_GENERATION,
  LABEL_INSTALLATION,
  LABEL_SERVICE,
  LABEL_WORKSPACE,
  ownContainerNames,
  workspaceHostName,
} from "../names.ts";
import { checked, type DockerOptions, type DockerResult, type DockerRunner } from "../runner.ts";
import { OwnNetwork } from "./own-network.ts";
import { CONTAINER_WORKSPACE } from "./owned-folder.ts";
import type { Receipt } from "./receipt.ts";

const ENV_TMPFS = { "/run/tarn/env": "rw,noexec,nosuid,size=4m,mode=0700" };
export const SANDBOX_CONTAINER_ENV = {
  // Without it programs know no letters but those of ASCII.
  LANG: "C.UTF-8",
  npm_config_store_dir: "/root/.local/share/pnpm/store",
  npm_config_confirm_modules_purge: "false",
};

/** Seconds that a service has to write down what it holds. */
export const SERVICE_STOP_S = 10;
const CHANGE = { timeoutMs: 20_000 };
const START = { timeoutMs: 30_000 };
const CREATE = { timeoutMs: 60_000 };

/** The container is not what the receipt says, so it is left as it is. */
class WorkspaceContainerMismatch extends Error {
  constructor() {
    super("The workspace container owner, image, mount or ports changed. Its receipt was kept.");
  }
}

export type Labels = Readonly<Record<string, string>>;

const mountSchema = z.object({ Type: z.string(), Source: z.string(), Destination: z.string(), RW: z.boolean() });
const containerSchema = z.object({
  Id: z.string(),
  Name: z.string(),
  State: z.object({ Running: z.boolean(), Paused: z.boolean() }),
  Config: z.object({ Image: z.string(), Labels: z.record(z.string(), z.string()).nullable() }),
  Mounts: z.array(mountSchema.or(z.unknown())),
  HostConfig: z.object({
    PortBindings: z
      .record(z.string(), z.array(z.object({ HostIp: z.string(), HostPort: z.string() })).nullable())
      .nullable(),
    Tmpfs: z.record(z.string(), z.string()).nullish(),
  }),
  NetworkSettings: z.object({ Networks: z.record(z.string(), z.unknown()).nullish() }),
});

export type OwnedContainer = { id: string; running: boolean; paused: boolean; networks: string[] };

const listSchema = z.array(z.object({ Id: z.string() }));

/** What one daemon is asked about this installation's containers. */
export class Daemon {
  readonly #docker: DockerRunner;
  readonly #endpoint: string;
  readonly #installationId: string;
  readonly #api: EngineApi;

  constructor(docker: DockerRunner, endpoint: string, installationId: string) {
    this.#docker = docker;
    this.#api = new EngineApi(endpoint);
    this.#endpoint = endpoint;
    this.#installationId = installationId;
  }

  run(args: readonly string[], options?: DockerOptions): Promise<DockerResult> {
    return this.#docker(["--host", this.#endpoint, ...args], options);
  }

  checked(args: readonly string[], options?: DockerOptions): Promise<string> {
    return checked(this.#docker, ["--host", this.#endpoint, ...args], options);
  }

  async hasImage(image: string): Promise<boolean> {
    return (await this.#inspect(`/images/${encodeURIComponent(image)}/json`)) !== null;
  }

  /** The id and labels of the container with that name, whoever made it. */
  async find(name: string): Promise<{ id: string; labels: Labels } | null> {
    const container = await this.#container(name);
    return container && { id: container.Id, labels: container.Config.Labels ?? {} };
  }

  /** The receipt's container, once everything about it is as the receipt says; null when there is none. */
  async inspectOwned(receipt: Receipt): Promise<OwnedContainer | null> {
    const container = await this.#container(receipt.name);
    if (!container) return null;
    if (!isAsReceipted(container, receipt)) throw new WorkspaceContainerMismatch();
    const { Paused: paused, Running: running } = container.State;
    const networks = Object.keys(container.NetworkSettings.Networks ?? {});
    return { id: container.Id, running, paused, networks };
  }

  async #container(name: string): Promise<z.infer<typeof containerSchema> | null> {
    const found = await this.#inspect(`/containers/${encodeURIComponent(name)}/json`);
    if (!found) return null;
    const container = containerSchema.safeParse(found).data;
    if (!container) throw new WorkspaceContainerMismatch();
    return container;
  }

  /** What Docker knows of a container or an image; null when there is none. */
  async #inspect(path: string): Promise<unknown> {
    const reply = await this.#api.request("GET", path);
    if (reply.status === 200) return reply.body;
    if (reply.status === 404) return null;
    throw new Error(engineFailure(reply));
  }

  /** Makes the container and gives its id. */
  async create(receipt: Receipt): Promise<string> {
    const { workspaceId, generation } = receipt;
    const labels = { ...ownerLabels(receipt), [LABEL_GENERATION]: String(generation) };
    const network = this.#networkOf(receipt);
    await network.make();
    const args = [
      ["create", "--pull=never", "--name", receipt.name, "--hostname", workspaceHostName(workspaceId)],
      ["--init", "--network", network.name, "--security-opt", "no-new-privileges"],
      ...Object.entries(labels).map(([name, value]) => ["--label", `${name}=${value}`]),
      ...bindsOf(receipt).map(({ source, destination }) => ["--mount", `type=bind,src=${source},dst=${destination}`]),
      ["--workdir", CONTAINER_WORKSPACE],
      ...Object.entries(SANDBOX_CONTAINER_ENV).map(([name, value]) => [`--env=${name}=${value}`]),
      // Never on all interfaces: what runs in there is the person's own business.
      ...(receipt.ports ?? []).map(({ hostPort, containerPort }) => [
        "--publish",
        `127.0.0.1:${hostPort}:${containerPort}/tcp`,
      ]),
      [receipt.image, "sleep", "infinity"],
    ].flat();
    const output = await this.checked(args, CREATE);
    const id = output.split("\n").at(-1)!.trim();
    if (!/^[0-9a-f]{64}$/.test(id)) throw new Error("Docker did not say which container it made.");
    return id;
  }

  /** Starts a container that has its network already. */
  start(name: string): Promise<DockerResult> {
    return this.run(["start", name], START);
  }

  /** Sees to it that the container is in its own network and no other, as those of older versions are. */
  async isolate(receipt: Receipt, { id, networks, running }: OwnedContainer): Promise<void> {
    const network = this.#networkOf(receipt);
    const isAlone = running && networks.length === 1 && networks[0] === network.name;
    if (!isAlone) await network.take(id, networks);
  }

  /** Gives back what only a running container needs. Never fails: what stays goes at the next start. */
  async releaseNetwork(receipt: Receipt): Promise<void> {
    await this.#networkOf(receipt)
      .remove()
      .catch(() => {});
  }

  #networkOf(receipt: Receipt): OwnNetwork {
    return new OwnNetwork({ api: this.#api, name: receipt.name, labels: ownerLabels(receipt) });
  }

  stop(container: string, graceSeconds: number, timeoutMs = START.timeoutMs): Promise<DockerResult> {
    return this.run(["stop", "-t", String(graceSeconds), container], { timeoutMs });
  }

  async remove(container: string): Promise<void> {
    await this.checked(["rm", "-f", container], CHANGE);
  }

  /** Has them stop, also when this process ends meanwhile. */
  async stopForGood(containers: readonly string[], graceSeconds: number): Promise<void> {
    if (containers.length > 0) await this.run(["stop", "-t", String(graceSeconds), ...containers], { outlives: true });
  }

  /** The service containers of a workspace, or of all; none when they cannot be listed. */
  async serviceContainers({ workspaceId, running }: { workspaceId?: string; running?: boolean }): Promise<string[]> {
    const labels = [LABEL_SERVICE, ...(workspaceId ? [`${LABEL_WORKSPACE}=${workspaceId}`] : [])];
    return this.#list(labels, { all: !running }).catch(() => []);
  }

  /** Whatever of this installation runs there. */
  running(): Promise<string[]> {
    return this.#list([], { all: false });
  }

  /** The ids of this installation's containers with these labels. */
  async #list(labels: readonly string[], { all }: { all: boolean }): Promise<string[]> {
    const filters = JSON.stringify({
      label: [`${LABEL_INSTALLATION}=${this.#installationId}`, ...labels],
      name: [ownContainerNames(this.#installationId)],
    });
    const found = await this.#inspect(`/containers/json?all=${all}&filters=${encodeURIComponent(filters)}`);
    return listSchema.parse(found).map(({ Id }) => Id);
  }

  async stopServices(workspaceId: string): Promise<void> {
    const running = await this.serviceContainers({ workspaceId, running: true });
    await Promise.allSettled(running.map((id) => this.stop(id, SERVICE_STOP_S)));
  }

  /** Their volumes stay. They are stopped first, so that a database writes down what it holds. */
  async removeServices(workspaceId: string): Promise<void> {
    const containers = await this.serviceContainers({ workspaceId });
    await Promise.allSettled(containers.map((id) => this.stop(id, SERVICE_STOP_S)));
    for (const id of containers) await this.run(["rm", "-f", id], CHANGE);
  }
}

function bindsOf({ codeInImage, hostPath, gitDirs = [] }: Receipt) {
  const workspace = codeInImage ? [] : [{ source: hostPath, destination: CONTAINER_WORKSPACE }];
  return [...workspace, ...gitDirs.map((folder) => ({ source: folder, destination: folder }))];
}

function isAsReceipted(container: z.infer<typeof containerSchema>, receipt: Receipt): boolean {
  const { Id, Name, Config, Mounts, HostConfig } = container;
  const labels = Config.Labels ?? {};
  return (
    (receipt.containerId === undefined || Id === receipt.containerId) &&
    Name === `/${receipt.name}` &&
    Config.Image === receipt.image &&
    isOwned(labels, receipt) &&
    labels[LABEL_GENERATION] === String(receipt.generation) &&
    mountsExact(Mounts, receipt) &&
    portsExact(HostConfig.PortBindings ?? {}, receipt) &&
    tmpfsExpected(HostConfig.Tmpfs ?? {})
  );
}

function ownerLabels({ installationId, workspaceId }: Receipt): Labels {
  return { [LABEL_INSTALLATION]: installationId, [LABEL_WORKSPACE]: workspaceId };
}

export function isOwned(labels: Labels, { installationId, workspaceId }: Receipt): boolean {
  return labels[LABEL_INSTALLATION] === installationId && labels[LABEL_WORKSPACE] === workspaceId;
}

function mountsExact(mounts: readonly unknown[], receipt: Receipt): boolean {
  const expected = bindsOf(receipt);
  const found = mounts.flatMap((mount) => mountSchema.safeParse(mount).data ?? []);
  return (
    mounts.length === expected.length &&
    expected.every(({ source, destination }) =>
      found.some(
        (mount) =>
          mount.Type === "bind" &&
          mount.RW &&
          // Docker Desktop tells where its own machine has the folder.
          [source, `/host_mnt${source}`].includes(mount.Source) &&
          mount.Destination === destination,
      ),
    )
  );
}

function portsExact(
  bindings: Readonly<Record<string, readonly { HostIp: string; HostPort: string }[] | null>>,
  { ports = [] }: Receipt,
): boolean {
  return (
    Object.keys(bindings).length === ports.length &&
    ports.every(({ containerPort, hostPort }) => {
      const [binding, ...others] = bindings[`${containerPort}/tcp`] ?? [];
      return others.length === 0 && binding?.HostIp === "127.0.0.1" && binding.HostPort === String(hostPort);
    })
  );
}

/** Containers of older versions have a place in memory for their environment. */
function tmpfsExpected(tmpfs: Labels): boolean {
  const entries = Object.entries(tmpfs);
  return entries.length === 0 || JSON.stringify(tmpfs) === JSON.stringify(ENV_TMPFS);
}
