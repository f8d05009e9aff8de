import { z } from "zod";
import { DOCKER_MISSING, DockerUnavailable } from "../docker-program.ts";
import { checked, type DockerRunner } from "../runner.ts";

/** The Docker daemon that is in use. */
export type DockerLocation = { endpoint: string; daemonId: string; arch: string; serverVersion?: string };

const TIMEOUT_MS = 10_000;
/** How long a daemon that answered is taken to be there. */
export const LOCATION_REUSE_MS = 30_000;

const daemonSchema = z.object({
  ID: z.string().min(1).optional().catch(undefined),
  OSType: z.string().optional().catch(undefined),
  Architecture: z.string().min(1).catch("unknown"),
  ServerVersion: z.string().min(1).optional().catch(undefined),
  ServerErrors: z.array(z.unknown()).optional().catch(undefined),
});

/** Finds the daemon of Docker's present context, and remembers it. */
export class DockerLocator {
  readonly #docker: DockerRunner;
  #last: { location: DockerLocation; at: number } | null = null;

  constructor(docker: DockerRunner) {
    this.#docker = docker;
  }

  /** The daemon that was read last, as long as it answered. */
  get last(): DockerLocation | null {
    return this.#last?.location ?? null;
  }

  async read({
    refresh = false,
    maxAgeMs = Number.POSITIVE_INFINITY,
    timeoutMs = TIMEOUT_MS,
  }: {
    refresh?: boolean;
    maxAgeMs?: number;
    timeoutMs?: number;
  } = {}): Promise<DockerLocation> {
    if (!refresh && this.#last && performance.now() - this.#last.at <= maxAgeMs) return this.#last.location;
    const endpoint = await this.#endpoint(timeoutMs);
    const location = { endpoint, ...(await this.#daemon(endpoint, timeoutMs)) };
    this.#last = { location, at: performance.now() };
    return location;
  }

  async #endpoint(timeoutMs: number): Promise<string> {
    const args = ["context", "inspect", "--format", "{{json .Endpoints.docker.Host}}"];
    let endpoint: unknown;
    try {
      endpoint = JSON.parse(await checked(this.#docker, args, { timeoutMs }));
    } catch (cause) {
      if (cause instanceof DockerUnavailable) throw cause;
      if ((cause as NodeJS.ErrnoException).code === "ENOENT") throw new DockerUnavailable(DOCKER_MISSING, { cause });
      throw new DockerUnavailable("Docker is not installed or has no usable context.", { cause });
    }
    if (typeof endpoint !== "string" || !/^(unix|npipe):\/\//.test(endpoint))
      throw new DockerUnavailable("A local Docker endpoint (a unix socket) is needed.");
    return endpoint;
  }

  async #daemon(endpoint: string, timeoutMs: number): Promise<Omit<DockerLocation, "endpoint">> {
    let daemon: z.infer<typeof daemonSchema>;
    try {
      const args = ["--host", endpoint, "info", "--format", "{{json .}}"];
      daemon = daemonSchema.parse(JSON.parse(await checked(this.#docker, args, { timeoutMs })));
      // Older programs end well all the same, and tell only here that nobody answered.
      if (!daemon.ID && daemon.ServerErrors?.length) throw new Error(String(daemon.ServerErrors[0]));
    } catch (cause) {
      this.#last = null;
      throw new DockerUnavailable("Docker is not running. Start Docker, then check again.", { cause });
    }
    const { ID: daemonId, OSType, Architecture: arch, ServerVersion: serverVersion } = daemon;
    if (!daemonId || OSType !== "linux") throw new DockerUnavailable("The Docker daemon must run Linux containers.");
    return { daemonId, arch, ...(serverVersion && { serverVersion }) };
  }
}

/** Also when its socket has another path by now, as after a switch between two contexts that lead there. */
export function isSameDaemon(a: Pick<DockerLocation, "daemonId">, b: Pick<DockerLocation, "daemonId">): boolean {
  return a.daemonId === b.daemonId;
}
