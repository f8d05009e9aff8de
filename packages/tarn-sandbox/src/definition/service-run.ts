import type { ServiceConfig } from "./apps-config.ts";
import { serviceHealthcheckFlags } from "./service-health.ts";

export const DEFAULT_SERVICE_CPUS = "1";
export const DEFAULT_SERVICE_MEMORY = "2g";

/** With what Docker runs the container of a service, beside its image and environment. */
export function serviceRunFlags({ options, healthcheck, managed }: ServiceConfig): string[] {
  const {
    cpus = DEFAULT_SERVICE_CPUS,
    memory = DEFAULT_SERVICE_MEMORY,
    shmSize,
    ulimits = [],
    capAdd = [],
  } = options ?? {};
  return [
    ...["--cpus", cpus, "--memory", memory],
    // Nobody wrote this service, so nobody would think of starting it again.
    ...(managed ? ["--restart", "on-failure"] : []),
    ...(shmSize === undefined ? [] : ["--shm-size", shmSize]),
    ...ulimits.flatMap((limit) => ["--ulimit", limit]),
    ...capAdd.flatMap((capability) => ["--cap-add", capability]),
    ...serviceHealthcheckFlags(healthcheck),
  ];
}

export function declaredServicePorts({ ports }: Pick<ServiceConfig, "ports">): number[] {
  return possible(ports.map((port) => Number(port.slice(port.lastIndexOf(":") + 1))));
}

/**
 * The ports that a service listens on once it is up: those that it names, or else those by which apps reach it. An
 * address of an app or of another service, which may stand there too, tells nothing of it.
 */
export function serviceReadyPorts(
  service: Pick<ServiceConfig, "ports" | "connectionEnv">,
  foreign: { hosts: readonly string[]; ports: readonly (number | null)[] } = { hosts: [], ports: [] },
): number[] {
  const declared = declaredServicePorts(service);
  if (declared.length > 0) return declared;
  const connected = Object.values(service.connectionEnv).flatMap((value) =>
    Array.from(value.matchAll(/([\w.-]*):(\d{2,5})(?=$|[/?"])/g), ([, host = "", port]) =>
      foreign.hosts.includes(host) || foreign.ports.includes(Number(port)) ? [] : Number(port),
    ),
  );
  return possible(connected.flat());
}

function possible(ports: readonly number[]): number[] {
  return [...new Set(ports)].filter((port) => Number.isInteger(port) && port >= 1 && port <= 65_535);
}
