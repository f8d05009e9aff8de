import { z } from "zod";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import { ENVIRONMENT_LIMITS } from "#shared/sandbox/environment-limits.ts";
import type { RunService } from "../../../definition/plan/services-plan.ts";
import { kindOf, reasonOf } from "../../../failure-text.ts";
import { sandboxFile } from "../../../sandbox-file.ts";
import { APP_STATUS_SCRIPT } from "../apps/scripts.ts";
import { EngineApi, engineFailure } from "../engine-api.ts";
import {
  LABEL_INSTALLATION,
  LABEL_SERVICE,
  LABEL_SERVICE_CONFIG,
  LABEL_WORKSPACE,
  ownContainers,
  serviceContainerName,
} from "../names.ts";
import type { DockerOptions, DockerResult, DockerRunner } from "../runner.ts";
import { INEXPRESSIBLE } from "../workspace/owned-folder.ts";
import type { ServiceRun, ServiceVolumes, VolumeOwner } from "../workspace/service-volumes.ts";
import type { InspectedContainer } from "./inspected-container.ts";
import { dockerTime, isShapedLikeService, readContainer, stateOf } from "./inspected-container.ts";
import type { SandboxState, ServiceState, ServiceTarget } from "./service-records.ts";
import { ServiceContainerError } from "./service-records.ts";

const PULL_TIMEOUT_MS = 15 * 60_000;
/** Seconds that a service has to write down what it holds. */
const STOP_S = "10";
const SCRIPT = { timeoutMs: 15_000, maxBytes: 256 * 1_024 };
const LIST = { timeoutMs: 20_000 };
const CHANGE = { timeoutMs: 45_000 };
const CREATE = { timeoutMs: 60_000 };
const LOGS = { timeoutMs: 15_000, maxBytes: 512 * 1_024 };
const PROBE = { timeoutMs: 5_000, maxBytes: 64 * 1_024 };
const MAX_DETAIL = 300;

const LOG_FLAGS = ["--log-driver", "local", "--log-opt", "max-size=10m", "--log-opt", "max-file=3"];

const STATE_SCRIPT = `${sandboxFile("adapters/docker/services/scripts/state.sh")}\n${APP_STATUS_SCRIPT}`;
const MARK_SCRIPT = sandboxFile("adapters/docker/services/scripts/mark.sh");
const HOSTS_SCRIPT = sandboxFile("adapters/docker/services/scripts/hosts.sh");

/** Variables that would change what Docker's program itself does. */
const HEEDED_BY_DOCKER = /^(?:DYLD_|LD_|GCONV_|GLIBC_|DOCKER_|HOME$|PATH$)/;

const imageSchema = z.object({ Config: z.object({ Volumes: z.record(z.string(), z.unknown()).nullish() }).nullish() });

type ServiceContainersOptions = {
  docker: DockerRunner;
  installationId: string;
  volumes: ServiceVolumes;
  /** Names the volume that a new data folder starts as a copy of. */
  seed?: (target: ServiceTarget, data: { service: string; path: string; image: string }) => Promise<string | null>;
  /** Told when that could not be had, and the service starts empty. */
  unseeded?: (target: ServiceTarget) => Promise<void>;
  log(line: string): void;
};

/**
 * The containers of a sandbox's services. Each lives in the network of the workspace's container, so that apps find it
 * on their own `localhost`. What is not this sandbox's is never touched.
 */
export class ServiceContainers {
  readonly #options: ServiceContainersOptions;
  readonly #work = new KeyedQueue();

  constructor(options: ServiceContainersOptions) {
    this.#options = options;
  }

  /** Lets what changes a workspace's services happen one after another. */
  serialize<Result>({ workspaceId }: ServiceTarget, work: () => Promise<Result>): Promise<Result> {
    return this.#work.run(workspaceId, work);
  }

  /** The workspace's container as it runs now. */
  async sandbox(target: ServiceTarget): Promise<{ id: string; startedAt: string | null }> {
    const container = await this.#inspect(target, target.container).catch(() => null);
    if (!container) throw new ServiceContainerError("Could not read the workspace container to run its services.");
    return { id: container.Id, startedAt: dockerTime(container.State.StartedAt) };
  }

  async states(target: ServiceTarget, services: readonly RunService[]): Promise<Map<string, ServiceState>> {
    const read = async ({ name }: RunService) => {
      const container = await this.#inspect(target, serviceContainerName(target.container, name));
      return [name, stateOf(name, container, container !== null && !this.#isOwn(target, name, container))] as const;
    };
    try {
      return new Map(await Promise.all(services.map(read)));
    } catch (error) {
      this.#options.log(`Could not read the services' containers (${reasonOf(error)}).`);
      throw new ServiceContainerError("Could not read the services’ containers.");
    }
  }

  async sandboxState(target: ServiceTarget): Promise<SandboxState> {
    const { code, stdout } = await this.#script(target, STATE_SCRIPT, []).catch(failed);
    if (code !== 0) throw new ServiceContainerError("Could not read the workspace container to report its services.");
    const told = (kind: string) =>
      linesOf(stdout)
        .map((line) => line.split("\t"))
        .flatMap(([ofKind, value]) => (ofKind === kind && value ? [value] : []));
    return { stopped: new Set(told("M")), listening: new Set(told("L").map(Number)) };
  }

  async imagePresent(target: ServiceTarget, image: string): Promise<boolean> {
    return (await this.#ask(target, `/images/${encodeURIComponent(image)}/json`)) !== null;
  }

  pull(target: ServiceTarget, image: string): Promise<void> {
    return this.#fetch(target, "pull", image, ["pull", image]);
  }

  /** Makes an image from a Dockerfile that needs no other files. */
  build(target: ServiceTarget, image: string, dockerfile: string): Promise<void> {
    const label = `${LABEL_INSTALLATION}=${this.#options.installationId}`;
    // Older engines build by other rules without it.
    const options = { input: dockerfile, env: { DOCKER_BUILDKIT: "1" } };
    return this.#fetch(target, "build", image, ["build", "-t", image, "--label", label, "-"], options);
  }

  async #fetch(
    target: ServiceTarget,
    verb: "pull" | "build",
    image: string,
    args: string[],
    options: DockerOptions = {},
  ): Promise<void> {
    const { log } = this.#options;
    const problem = `Could not ${verb} ${image}`;
    let result: DockerResult;
    try {
      result = await this.#docker(target, args, { timeoutMs: PULL_TIMEOUT_MS, maxBytes: 256 * 1_024, ...options });
    } catch (error) {
      log(`${problem} (${kindOf(error)}).`);
      throw new ServiceContainerError(`${problem} in time.`);
    }
    const { code, stderr, stdout } = result;
    if (code === 0) return;
    log(`${problem} (exit ${code}).`);
    // A build tells its steps first, and its failure last.
    const detail = verb === "build" ? linesOf(stderr).at(-1) : (linesOf(stderr)[0] ?? linesOf(stdout)[0]);
    throw new ServiceContainerError(detail ? `${problem}: ${detail.slice(0, MAX_DETAIL)}` : `${problem}.`);
  }

  /** Whether a service's data is whole, as far as its last run tells. */
  dataIsWhole(target: ServiceTarget, service: string, run: ServiceRun): Promise<boolean> {
    return this.#options.volumes.judge(target.endpoint, ownerOf(target, service), run);
  }

  /** Makes the container of a service in the network of the container with that id, and does not start it. */
  async create(target: ServiceTarget, service: RunService, sandboxId: string): Promise<void> {
    const { name, image, runFlags } = service;
    const labels = { ...this.#labels(target, name), [LABEL_SERVICE_CONFIG]: service.configHash };
    const paths = [...new Set([...(await this.#imageVolumes(target, image)), ...service.dataPaths])].sort();
    const mounts: string[] = [];
    for (const path of paths) mounts.push("--mount", await this.#dataMount(target, service, path));
    const environment = environmentOf(service);
    const args = [
      ["create", "--pull=never", "--name", serviceContainerName(target.container, name)],
      ["--network", `container:${sandboxId}`],
      Object.entries(labels).flatMap(([label, value]) => ["--label", `${label}=${value}`]),
      runFlags,
      LOG_FLAGS,
      environment.args,
      mounts,
      [image],
    ].flat();
    const { code, stderr } = await this.#docker(target, args, { ...CREATE, ...environment.options });
    if (code === 0) return this.#options.volumes.filled(target.endpoint, ownerOf(target, name), paths);
    this.#options.log(`Could not create the service container for ${name} (exit ${code}).`);
    throw new ServiceContainerError(`Could not create the container for ${name}: ${firstLine(stderr)}`);
  }

  /** The folders that an image keeps its data in. */
  async #imageVolumes(target: ServiceTarget, image: string): Promise<string[]> {
    const answer = await this.#ask(target, `/images/${encodeURIComponent(image)}/json`);
    if (answer === null) throw new ServiceContainerError(`The image ${image} is not on the Docker daemon.`);
    const read = imageSchema.safeParse(answer).data;
    if (!read) throw new ServiceContainerError(`Could not read the image ${image}.`);
    const folders = Object.keys(read.Config?.Volumes ?? {});
    // Whoever made the image named them, and such a name could go on to mount any folder of this machine.
    if (folders.some((folder) => INEXPRESSIBLE.test(folder)))
      throw new ServiceContainerError(`The image ${image} keeps data in a folder that Docker mounts cannot express.`);
    return folders;
  }

  async #dataMount(target: ServiceTarget, { name, image }: RunService, path: string): Promise<string> {
    const { log, seed, volumes } = this.#options;
    const owner = ownerOf(target, name);
    const unseeded = async () => {
      await this.#options
        .unseeded?.(target)
        .catch((error) => log(`Could not have setup run again for the empty data of ${name} (${reasonOf(error)}).`));
    };
    try {
      return await volumes.ensure(target.endpoint, owner, { path, unseeded }, async () =>
        seed ? seed(target, { service: name, path, image }) : null,
      );
    } catch (error) {
      throw new ServiceContainerError(
        (error instanceof Error && error.message) || `Could not prepare the data of ${name}.`,
      );
    }
  }

  start(target: ServiceTarget, service: string): Promise<void> {
    return this.#act(target, service, "start");
  }

  restart(target: ServiceTarget, service: string): Promise<void> {
    return this.#act(target, service, "restart", ["-t", STOP_S]);
  }

  /** One without a container is stopped already. */
  stop(target: ServiceTarget, service: string): Promise<void> {
    return this.#act(target, service, "stop", ["-t", STOP_S]);
  }

  /** Its data stays. Whoever removes one that runs stops it first, so that it writes down what it holds. */
  remove(target: ServiceTarget, service: string): Promise<void> {
    return this.#act(target, service, "rm", ["-f"]);
  }

  async #act(
    target: ServiceTarget,
    service: string,
    verb: "start" | "restart" | "stop" | "rm",
    flags: string[] = [],
  ): Promise<void> {
    const problem = `Could not ${verb === "rm" ? "remove" : verb} ${service}`;
    const id = await this.#ownId(target, service).catch((error) => {
      throw error instanceof ServiceContainerError
        ? error
        : new ServiceContainerError(`${problem}: ${reasonOf(error)}`);
    });
    if (id === null) {
      if (verb === "stop" || verb === "rm") return;
      throw new ServiceContainerError(`${problem}: its container does not exist.`);
    }
    const { code, stderr } = await this.#docker(target, [verb, ...flags, id], CHANGE);
    if (code === 0) return;
    this.#options.log(`Could not ${verb} the service container for ${service} (exit ${code}).`);
    throw new ServiceContainerError(`${problem}: ${firstLine(stderr)}`);
  }

  /** By which a service's container is changed: its name may be another's by then. Null when there is none. */
  async #ownId(target: ServiceTarget, service: string): Promise<string | null> {
    const name = serviceContainerName(target.container, service);
    const container = await this.#inspect(target, name);
    if (container && !this.#isOwn(target, service, container))
      throw new ServiceContainerError(
        `A container named ${name} exists but is not this sandbox’s service, so it was left alone.`,
      );
    return container?.Id ?? null;
  }

  /** Runs a shell script in a service's container, with what it reads from its standard input. */
  async run(
    target: ServiceTarget,
    service: string,
    script: string,
    { args = [], input = "" }: { args?: readonly string[]; input?: string } = {},
  ): Promise<DockerResult> {
    const id = await this.#ownId(target, service);
    if (id === null) throw new ServiceContainerError(`The container of ${service} does not exist.`);
    return this.#docker(target, ["exec", "-i", id, "sh", "-c", script, "sh", ...args], { ...CREATE, input });
  }

  /** The last lines of what a service wrote; none when Docker does not tell. */
  async logs(target: ServiceTarget, service: string, lines: number): Promise<string[]> {
    const count = Math.min(Math.max(Math.floor(lines), 1), ENVIRONMENT_LIMITS.logLines);
    const name = serviceContainerName(target.container, service);
    const { code, stderr, stdout } = await this.#docker(target, ["logs", "--tail", String(count), name], LOGS).catch(
      failed,
    );
    if (code !== 0) return [];
    const text = (stdout && !stdout.endsWith("\n") ? `${stdout}\n` : stdout) + stderr;
    if (text === "") return [];
    const written = text.replace(/\n$/, "").split("\n").slice(-count);
    return written.map((line) => line.slice(0, ENVIRONMENT_LIMITS.logLine));
  }

  /** Whether a service passes its health check at this moment. */
  async probe(target: ServiceTarget, service: string, command: string): Promise<boolean> {
    const name = serviceContainerName(target.container, service);
    const { code } = await this.#docker(target, ["exec", name, "/bin/sh", "-c", command], PROBE).catch(failed);
    return code === 0;
  }

  /** Notes in the workspace's container that the person stopped these services, or forgets it. */
  async mark(target: ServiceTarget, operation: "set" | "clear", services: readonly string[]): Promise<void> {
    const { code } = await this.#script(target, MARK_SCRIPT, [operation, ...services]).catch(failed);
    if (code !== 0) this.#options.log(`Could not record the services' stopped state (exit ${code}).`);
  }

  /** Makes the names of the services lead to them. */
  async hosts(target: ServiceTarget, services: readonly string[]): Promise<void> {
    const { code } = await this.#script(target, HOSTS_SCRIPT, services).catch(failed);
    if (code !== 0)
      this.#options.log(`Could not make the service names resolve in the workspace container (exit ${code}).`);
  }

  /** Removes the containers of services that are no longer declared. Their data stays. */
  async removeUndeclared(target: ServiceTarget, declared: readonly string[]): Promise<void> {
    const filters = [`label=${LABEL_WORKSPACE}=${target.workspaceId}`, `label=${LABEL_SERVICE}`];
    const args = ["ps", "-a", "--no-trunc", ...ownContainers(this.#options.installationId)];
    args.push(...filters.flatMap((filter) => ["--filter", filter]));
    args.push("--format", `{{.ID}}\t{{.Label "${LABEL_SERVICE}"}}`);
    const { stdout } = await this.#docker(target, args, LIST);
    const surplus = linesOf(stdout)
      .map((line) => line.split("\t"))
      .flatMap(([id = "", service = ""]) => (declared.includes(service) ? [] : [id]));
    await Promise.allSettled(surplus.map((id) => this.#docker(target, ["stop", "-t", STOP_S, id], CHANGE)));
    for (const id of surplus) await this.#docker(target, ["rm", "-f", id], CHANGE);
  }

  #labels({ workspaceId }: ServiceTarget, service: string): Record<string, string> {
    return {
      [LABEL_INSTALLATION]: this.#options.installationId,
      [LABEL_WORKSPACE]: workspaceId,
      [LABEL_SERVICE]: service,
    };
  }

  #isOwn(target: ServiceTarget, service: string, container: InspectedContainer): boolean {
    const labels = container.Config.Labels ?? {};
    return (
      Object.entries(this.#labels(target, service)).every(([label, value]) => labels[label] === value) &&
      isShapedLikeService(container, (mount) =>
        this.#options.volumes.owns(ownerOf(target, service), { Name: undefined, ...mount }),
      )
    );
  }

  async #inspect(target: ServiceTarget, name: string): Promise<InspectedContainer | null> {
    const answer = await this.#ask(target, `/containers/${encodeURIComponent(name)}/json`);
    if (answer === null) return null;
    const container = readContainer(answer);
    if (!container) throw new Error("Docker's answer could not be read.");
    return container;
  }

  /** What Docker knows of a container or an image; null when there is none. */
  async #ask({ endpoint }: ServiceTarget, path: string): Promise<unknown> {
    const reply = await new EngineApi(endpoint).request("GET", path);
    if (reply.status === 404) return null;
    if (reply.status !== 200) throw new Error(engineFailure(reply));
    return reply.body;
  }

  #script(target: ServiceTarget, script: string, args: readonly string[]): Promise<DockerResult> {
    return this.#docker(target, ["exec", target.container, "sh", "-c", script, "sh", ...args], SCRIPT);
  }

  #docker({ endpoint }: ServiceTarget, args: readonly string[], options: DockerOptions): Promise<DockerResult> {
    return this.#options.docker(["--host", endpoint, ...args], options);
  }
}

function ownerOf({ container, workspaceId }: ServiceTarget, service: string): VolumeOwner {
  return { container, service, workspaceId };
}

/** How Docker's program gets a service's variables. As arguments anybody on this machine could read them. */
function environmentOf({ env }: RunService): { args: string[]; options: DockerOptions } {
  const entries = Object.entries(env);
  const isLine = (value: string) => !/[\r\n]/.test(value);
  const lines = entries.flatMap(([name, value]) => (isLine(value) ? `${name}=${value}\n` : []));
  const others = entries.filter(([, value]) => !isLine(value));
  const [shown, hidden] = [true, false].map((heeded) =>
    others.filter(([name]) => HEEDED_BY_DOCKER.test(name) === heeded),
  ) as [typeof others, typeof others];
  return {
    args: [
      ...(lines.length > 0 ? ["--env-file", "/dev/stdin"] : []),
      ...hidden.flatMap(([name]) => ["--env", name]),
      ...shown.map(([name, value]) => `--env=${name}=${value}`),
    ],
    options: { ...(lines.length > 0 && { input: lines.join("") }), env: Object.fromEntries(hidden) },
  };
}

/** Stands for the result of a command that never ended by itself. */
function failed(error: unknown): Pick<DockerResult, "stdout" | "stderr"> & { code: string } {
  return { code: kindOf(error), stdout: "", stderr: "" };
}

function linesOf(output: string): string[] {
  return output
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
}

function firstLine(output: string): string {
  return (linesOf(output)[0] ?? "").slice(0, MAX_DETAIL);
}
