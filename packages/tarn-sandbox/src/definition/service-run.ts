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

/** The ports that a service listens on once it is up, by what the apps file tells of it. */
export function serviceReadyPorts({ ports, connectionEnv }: Pick<ServiceConfig, "ports" | "connectionEnv">): number[] {
  const declared = ports.map((port) => Number(port.slice(port.lastIndexOf(":") + 1)));
  const connected = Object.values(connectionEnv).flatMap((value) =>
    Array.from(value.matchAll(/:(\d{2,5})(?=$|[/?"])/g), ([, port]) => Number(port)),
  );
  return [...new Set([...declared, ...connected])].filter(
    (port) => Number.isInteger(port) && port >= 1 && port <= 65_535,
  );
}
