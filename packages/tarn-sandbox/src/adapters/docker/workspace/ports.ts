import { createServer } from "node:net";
import { HIGHEST_PORT, isPort, MAX_PUBLISHED_PORTS } from "../../../definition/plan/published-ports.ts";
import { HostPortTaken, type PortMapping, type SandboxStore } from "./receipt.ts";

const ATTEMPTS = 20;
/** Only an administrator may listen below it. */
const LOWEST_HOST_PORT = 1_024;

type SandboxPortsOptions = {
  store: SandboxStore;
  /** Whether nobody listens on the loopback port now. */
  probe?(port: number): Promise<boolean>;
  /** A free loopback port. */
  pick?(): Promise<number>;
};

/** Gives each app port of a workspace a port on this machine, and the same one again later. */
export class SandboxPorts {
  readonly #store: SandboxStore;
  readonly #probe: (port: number) => Promise<boolean>;
  readonly #pick: () => Promise<number>;

  constructor({ store, probe = isFree, pick = pickFree }: SandboxPortsOptions) {
    this.#store = store;
    this.#probe = probe;
    this.#pick = pick;
  }

  recorded(workspaceId: string): PortMapping[] {
    return this.#store.ports(workspaceId);
  }

  /** With `verify`, a port that another program took meanwhile is replaced: no container may hold them then. */
  async allocate(
    workspaceId: string,
    containerPorts: readonly number[],
    { verify = false } = {},
  ): Promise<PortMapping[]> {
    const ports = publishablePorts(containerPorts);
    const recorded = new Map(this.recorded(workspaceId).map((mapping) => [mapping.containerPort, mapping.hostPort]));
    const mappings: PortMapping[] = [];
    for (const containerPort of ports) {
      const known = recorded.get(containerPort);
      const isUsable = known !== undefined && (!verify || (await this.#probe(known)));
      const hostPort = isUsable ? known : await this.assign(workspaceId, containerPort, known !== undefined);
      mappings.push({ containerPort, hostPort });
    }
    return mappings;
  }

  async assign(workspaceId: string, containerPort: number, move: boolean): Promise<number> {
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const hostPort = await this.#pick();
      if (hostPort < LOWEST_HOST_PORT || hostPort > HIGHEST_PORT || this.#store.hostPortRecorded(hostPort)) continue;
      try {
        this.#store.recordPort(workspaceId, containerPort, hostPort, move, new Date().toISOString());
        return hostPort;
      } catch (error) {
        if (!(error instanceof HostPortTaken)) throw error;
      }
    }
    throw new Error("Could not find a free loopback port for an app.");
  }
}

/** The ports in their order. Fails when no container can publish them. */
export function publishablePorts(containerPorts: readonly number[]): number[] {
  const ports = sortedPorts(containerPorts);
  if (!ports.every(isPort)) throw new Error("An app port must be a whole number from 1 to 65535.");
  if (ports.length > MAX_PUBLISHED_PORTS)
    throw new Error(`A sandbox publishes at most ${MAX_PUBLISHED_PORTS} app ports; apps.yml declares ${ports.length}.`);
  return ports;
}

export function sortedPorts(ports: readonly number[]): number[] {
  return [...new Set(ports)].sort((a, b) => a - b);
}

async function isFree(port: number): Promise<boolean> {
  return (await listenOnce(port)) !== null;
}

async function pickFree(): Promise<number> {
  const port = await listenOnce(0);
  if (port === null) throw new Error("No free loopback port is available on this machine.");
  return port;
}

/** The port on which a throw-away listener could be opened, or null. */
function listenOnce(port: number): Promise<number | null> {
  return new Promise((resolve) => {
    const server = createServer().unref();
    server.once("error", () => resolve(null));
    server.listen({ host: "127.0.0.1", port, exclusive: true }, () => {
      const address = server.address();
      server.close(() => resolve(typeof address === "object" && address ? address.port : null));
    });
  });
}
