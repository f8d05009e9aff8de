/*
 * Checks what Docker tells of a container against a schema and flattens it into the state of a
 * service. An answer goes through `readContainer` first, and its result, null included, can go
 * straight into `stateOf`, which reads times and health through the helpers here.
 * `isShapedLikeService` looks at the same checked answer, but leaves it to its caller to say which
 * mounts belong to the service. Nothing is remembered between calls.
 */
import { z } from "zod";
import { SERVICE_HEALTH_SHELL_MISSING_RE } from "../../../definition/service-health.ts";
import { LABEL_SERVICE_CONFIG } from "../names.ts";
import type { ServiceState } from "./service-records.ts";

const OF_CONTAINER = "container:";

/**
 * Zod drops the fields that are not listed, so whoever needs another one has to add it here first.
 * `Health` may be absent, but `PortBindings` and `Labels` have to be there, if only as null.
 */
const inspectedSchema = z.object({
  Id: z.string(),
  State: z.object({
    Running: z.boolean(),
    ExitCode: z.number(),
    StartedAt: z.string(),
    FinishedAt: z.string(),
    Health: z.object({ Status: z.string(), Log: z.array(z.object({ Output: z.string() })).nullish() }).nullish(),
  }),
  Config: z.object({ Labels: z.record(z.string(), z.string()).nullable() }),
  HostConfig: z.object({ NetworkMode: z.string(), PortBindings: z.record(z.string(), z.unknown()).nullable() }),
  Mounts: z.array(z.object({ Type: z.string(), Name: z.string().optional() })),
});
export type InspectedContainer = z.infer<typeof inspectedSchema>;

/** Null for an answer that is no container's. */
export function readContainer(answer: unknown): InspectedContainer | null {
  // `safeParse` does not throw: one field of the wrong type makes the whole answer null.
  return inspectedSchema.safeParse(answer).data ?? null;
}

/** Docker's time; null for its zero time, which stands for never. */
export function dockerTime(text: string): string | null {
  return text === "" || text.startsWith("0001-") ? null : text;
}

/** Whether the container could have been made for a service: it lives in another's network, and keeps to itself. */
export function isShapedLikeService(
  { HostConfig, Mounts }: InspectedContainer,
  ownsVolume: (mount: InspectedContainer["Mounts"][number]) => boolean,
): boolean {
  const isPublished = Object.keys(HostConfig.PortBindings ?? {}).length > 0;
  // `every` holds for an empty list too, so a container without mounts passes.
  return HostConfig.NetworkMode.startsWith(OF_CONTAINER) && !isPublished && Mounts.every(ownsVolume);
}

export function stateOf(name: string, container: InspectedContainer | null, isForeign: boolean): ServiceState {
  if (!container) {
    const nothing = { exitCode: null, startedAt: null, finishedAt: null, networkTarget: null, configHash: null };
    return { name, exists: false, foreign: false, running: false, ...nothing, health: null };
  }
  const { Config, HostConfig, State } = container;
  const { NetworkMode } = HostConfig;
  // A mode of `container:4f2a` gives the network target `4f2a`; `bridge` gives null.
  return {
    name,
    exists: true,
    foreign: isForeign,
    running: State.Running,
    exitCode: State.ExitCode,
    startedAt: dockerTime(State.StartedAt),
    finishedAt: dockerTime(State.FinishedAt),
    networkTarget: NetworkMode.startsWith(OF_CONTAINER) ? NetworkMode.slice(OF_CONTAINER.length) : null,
    configHash: Config.Labels?.[LABEL_SERVICE_CONFIG] ?? null,
    health: healthOf(State.Health),
  };
}

function healthOf(health: InspectedContainer["State"]["Health"]): ServiceState["health"] {
  if (!health) return null;
  const { Log, Status } = health;
  // Health comes before the log, so an old output that matches cannot outweigh a check that passes
  // by now.
  if (Status === "healthy") return Status;
  if (Log?.some(({ Output }) => SERVICE_HEALTH_SHELL_MISSING_RE.test(Output))) return "unrunnable";
  // Docker's other words, such as `none`, count as no health check.
  return Status === "starting" || Status === "unhealthy" ? Status : null;
}
