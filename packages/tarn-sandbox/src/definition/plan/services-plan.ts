import { hash } from "node:crypto";
import { cutText } from "#shared/cut-text.ts";
import type { ManagedService, ServiceConfig } from "../apps-config.ts";
import { serviceHealthCommand, serviceHealthWaitMs } from "../service-health.ts";
import { declaredServicePorts, serviceReadyPorts, serviceRunFlags } from "../service-run.ts";

const SERVICE_TEXT_MAX = 500;
const SERVICE_NAME_MAX = 64;
const PRESET_NEEDS_SECRET =
  "The Supabase preset needs this installation’s Supabase secret, which was not available here.";
const IMAGE_REF = /^[A-Za-z0-9][A-Za-z0-9._/:@-]{0,254}$/;

/** A service as its container runs. */
export type RunService = {
  name: string;
  image: string;
  env: Record<string, string>;
  /** Docker's flags for resources, restarts and the health check. */
  runFlags: string[];
  dataPaths: string[];
  /** Those that are open once the service is ready. */
  readyPorts: number[];
  /** How long its health check may take; null without one. */
  healthWaitMs: number | null;
  /** The health check as one shell command. */
  healthCommand: string | null;
  /** Changes with all that would need another container. */
  configHash: string;
  managed?: ManagedService;
};

export type RefusedService = { name: string; image: string; reason: string };

export type ServicesPlan = {
  run: RunService[];
  notRun: RefusedService[];
  /** There may be others, which could not be found out. */
  unknown?: boolean;
  /** With what the services can be reached, refused ones included: apps fail more clearly with an address. */
  sharedEnv: Record<string, string>;
};

/** A text for the person, of at most that length. */
export function clampNote(text: string, max = SERVICE_TEXT_MAX): string {
  return text.length > max ? `${cutText(text, max - 1).trimEnd()}…` : text;
}

/** Begins the names of images that are built here, and so are never looked for in a registry. */
export const LOCAL_IMAGE_PREFIX = "tarn-local/";

function localManagedImage(image: string): string {
  return image.replace(/^tarn\//, LOCAL_IMAGE_PREFIX);
}

type Surroundings = {
  /** Why a preset that still stands for others does not run. */
  presetNotRun: string | null;
  appPorts: readonly (number | null)[];
  connectionEnv: Record<string, string>;
};

/** Decides which services run. */
export function servicesPlan(
  services: readonly ServiceConfig[],
  { appPorts, connectionEnv, presetNotRun }: Surroundings,
): ServicesPlan {
  const run = new Map<string, RunService>();
  const notRun: RefusedService[] = [];
  for (const service of services) {
    const { name, image } = service;
    const key = name.toLowerCase();
    const reason =
      unusable(service, presetNotRun) ??
      (run.has(key)
        ? "Another service has the same name apart from letter case; containers are named in lower case, so only the first runs."
        : null);
    const others = services.filter((other) => other.name.toLowerCase() !== key);
    const foreign = {
      hosts: others.map((other) => other.name),
      ports: [...appPorts, ...others.flatMap((other) => declaredServicePorts(other))],
    };
    if (reason === null) run.set(key, runService(service, serviceReadyPorts(service, foreign)));
    else notRun.push({ name: name.slice(0, SERVICE_NAME_MAX), image, reason: clampNote(reason) });
  }
  return { run: [...run.values()], notRun, sharedEnv: connectionEnv };
}

function unusable(service: ServiceConfig, presetNotRun: string | null): string | null {
  if (service.name.length > SERVICE_NAME_MAX) return "That service name is not one the sandbox can run.";
  if (service.supabase) return presetNotRun ?? PRESET_NEEDS_SECRET;
  return IMAGE_REF.test(imageOf(service)) ? null : "Its image is not a Docker image reference the sandbox can use.";
}

function imageOf({ image, managed }: ServiceConfig): string {
  return managed?.dockerfile === undefined ? image : localManagedImage(image);
}

function runService(service: ServiceConfig, readyPorts: number[]): RunService {
  const { name, environment, healthcheck, managed, options } = service;
  const image = imageOf(service);
  const runFlags = serviceRunFlags(service);
  const dataPaths = [...(options?.dataPaths ?? [])];
  const command = healthcheck && serviceHealthCommand(healthcheck.test);
  return {
    name,
    image,
    env: { ...environment },
    runFlags,
    dataPaths,
    readyPorts,
    healthWaitMs: serviceHealthWaitMs(healthcheck),
    healthCommand: command === "none" ? null : command,
    configHash: hash("sha256", JSON.stringify([image, Object.entries(environment), runFlags, dataPaths])).slice(0, 16),
    ...(managed && { managed: { ...managed } }),
  };
}
