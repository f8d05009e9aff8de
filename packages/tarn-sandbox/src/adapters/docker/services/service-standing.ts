/*
 * Turns what Docker tells of a service's container, and what is remembered beside it, into the
 * status, exit code and note that are shown. serviceStatus builds the entry around standingOf,
 * which takes the first case that fits, and runningStanding judges a container that runs. The
 * network and time checks tell whether a container still belongs to the sandbox's current start;
 * standingOf and outcomeOf both lean on them. Nothing here calls Docker or keeps state, and even
 * the current time is handed in.
 */
import type { EnvironmentService } from "#ipc/environment.ts";
import { failingAppStatus } from "../../../definition/plan/health-probes.ts";
import type { RefusedService, RunService } from "../../../definition/plan/services-plan.ts";
import { clampNote } from "../../../definition/plan/services-plan.ts";
import type { SandboxState, ServiceState } from "./service-records.ts";

export const FOREIGN_SERVICE =
  "A container with this service’s name exists but is not this sandbox’s service, so it was left alone.";

/** From this exit code on something else ended a program. */
const KILLED = 128;

/** The workspace's container, and what it tells of its services. */
export type SandboxFacts = SandboxState & { id: string; startedAt: string | null };

/** What is known of a service beside what Docker tells. */
export type ServiceMemory = {
  /** Why its last start failed. */
  failure: string | undefined;
  /** Its image is on its way. */
  isPulling: boolean;
  /**
   * Milliseconds since the epoch, because it is set against Date.parse of a start time.
   */
  now: number;
};

type Standing = Pick<EnvironmentService, "status"> & { exitCode?: number; note?: string | null };

/** It joined the network of a container that is gone. */
export function isNetworkGone(state: ServiceState, sandbox: SandboxFacts): boolean {
  return state.exists && state.networkTarget !== sandbox.id;
}

/** Docker calls a service running whose network went when its sandbox restarted. */
export function isNetworkStale(state: ServiceState, sandbox: SandboxFacts): boolean {
  if (isNetworkGone(state, sandbox)) return true;
  // A service started at 09:00 lost its network if the sandbox started again at 10:00. When either
  // time is null this gives false, so the service passes as connected.
  return state.running && isBefore(state.startedAt, sandbox.startedAt);
}

/** Whether it stopped because the sandbox did, rather than by itself or by the person. */
export function endedWithSandbox(state: ServiceState, sandbox: SandboxFacts): boolean {
  // A missing container or a lost network is put down to the sandbox, unless the service is among
  // the stopped ones.
  if (!state.exists || isNetworkStale(state, sandbox)) return !sandbox.stopped.has(state.name);
  if (state.running || sandbox.stopped.has(state.name)) return false;
  // With a sandbox start at 10:00, a service that finished at 09:59 went down with it, while one
  // that finished at 10:05 ended by itself. If either time is null, the sandbox is taken as the
  // cause.
  return state.finishedAt === null || !isBefore(sandbox.startedAt, state.finishedAt);
}

function isBefore(time: string | null, other: string | null): boolean {
  // Equal times are not before each other, and a null or unparsable time gives false. Callers
  // choose the order of the arguments by what an unknown time should mean.
  return time !== null && other !== null && Date.parse(time) < Date.parse(other);
}

/** What the way a service stands tells of its data; null when nothing. */
export function outcomeOf(
  { exitCode, status }: Pick<EnvironmentService, "exitCode" | "status">,
  state: ServiceState,
  sandbox: SandboxFacts,
): "served" | "failed" | null {
  if (status === "up") return "served";
  // Exit code 1 is the program's own error; 137, which is 128 + 9 for SIGKILL, is not. An error
  // without an exit code, such as a failed start, says nothing of the data either.
  const isOwnError = status === "error" && exitCode !== null && exitCode < KILLED;
  return isOwnError && !endedWithSandbox(state, sandbox) ? "failed" : null;
}

export function refusedService({ name, image, reason }: RefusedService): EnvironmentService {
  return { ...described({ name, image }), kind: null, status: "not-run", port: null, host: null, note: reason };
}

/** How a service stands; without a sandbox that runs it is stopped. */
export function serviceStatus(
  service: RunService,
  known: { state: ServiceState; sandbox: SandboxFacts; memory: ServiceMemory } | null,
): EnvironmentService {
  const port = service.readyPorts[0] ?? null;
  const host = port === null ? null : `localhost:${port}`;
  const entry = { ...described(service), kind: "container", port, host } as const;
  if (!known) return { ...entry, status: "stopped" };
  const { state } = known;
  const { status, exitCode = null, note = null } = standingOf(service, known.state, known.sandbox, known.memory);
  // Only then do the hash and the start time speak for this service.
  const isOwn = state.exists && !state.foreign && !known.memory.isPulling;
  const isChanged = isOwn && state.configHash !== service.configHash;
  const notes = [
    note,
    isChanged && "apps.yml changed this service since its container was made; restarting it applies the change.",
  ];
  // The filter drops a false isChanged and a null note. Clamping comes after joining, so the limit
  // holds for both notes together.
  const told = clampNote(notes.filter(Boolean).join(" "));
  return { ...entry, status, exitCode, startedAt: isOwn ? state.startedAt : null, note: told || null };
}

function described({ name, image }: Pick<RunService, "name" | "image">) {
  // The nulls are defaults: callers spread this first and overwrite what they know.
  return { name, image: clampNote(image), exitCode: null, startedAt: null, note: null };
}

function standingOf(
  service: RunService,
  state: ServiceState,
  sandbox: SandboxFacts,
  { failure, isPulling, now }: ServiceMemory,
): Standing {
  if (isPulling) return { status: "starting", note: `Pulling the image ${service.image}.` };
  if (!state.exists) return failure === undefined ? { status: "stopped" } : { status: "error", note: failure };
  if (state.foreign) return { status: "error", note: FOREIGN_SERVICE };
  if (isNetworkStale(state, sandbox))
    return {
      status: "stopped",
      note: "Not connected to the current workspace container; it starts again with the apps or the next run.",
    };
  if (state.running) return runningStanding(service, state, sandbox, now);
  // Must come before the exit code is looked at: a container stopped by a signal can leave 137 or
  // 143, which would show as an error.
  if (sandbox.stopped.has(service.name)) return { status: "stopped" };
  if (failure !== undefined) return { status: "error", note: failure };
  if (state.exitCode)
    return {
      status: "error",
      exitCode: state.exitCode,
      note: "Its container exited with an error; its log says why.",
    };
  const endedByItself = state.exitCode === 0 && state.finishedAt !== null && !endedWithSandbox(state, sandbox);
  return endedByItself ? { status: "exited", exitCode: 0 } : { status: "stopped" };
}

function runningStanding(
  { healthWaitMs, readyPorts }: RunService,
  { health, startedAt }: ServiceState,
  { listening }: SandboxFacts,
  now: number,
): Standing {
  const check = healthWaitMs === null ? "Its image’s health check" : "Its apps.yml healthcheck";
  if (health === "healthy") return { status: "up" };
  if (health === "unhealthy") return { status: "unhealthy", note: `${check} fails.` };

  const unrunnable =
    health === "unrunnable"
      ? `${check} cannot run: Docker runs it with /bin/sh, which this image does not have, so its ports show when it serves.`
      : null;
  // Without a start time the age is infinite, so a finite wait counts as over.
  const ageMs = startedAt === null ? Infinity : now - Date.parse(startedAt);
  const byGrace = failingAppStatus({ wasReady: false, ageSeconds: ageMs / 1_000 });
  if (health === "starting") {
    // With a wait of 30000 ms, an age of 12000 is still starting and an age of 30000 is unhealthy.
    // Without a configured wait this result is not used.
    const byWait = ageMs < (healthWaitMs ?? 0) ? "starting" : "unhealthy";
    return { status: healthWaitMs === null ? byGrace : byWait, note: `${check} has not passed yet.` };
  }
  // For ready ports 5432 and 8080 with only 5432 listening, 8080 is missing. A service without
  // ready ports is up as soon as it runs.
  const missing = readyPorts.filter((port) => !listening.has(port));
  if (missing.length === 0) return { status: "up", note: unrunnable };
  const note = [`Not listening on ${missing.join(", ")} yet.`, unrunnable].filter(Boolean).join(" ");
  return { status: byGrace, note };
}
