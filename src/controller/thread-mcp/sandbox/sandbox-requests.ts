/*
 * Serves a sandbox's state to callers that want it as preview addresses, as a status record, or as
 * one text of logs. Asking for the status record has a side effect: it first requests a start and
 * then reads the status, so that asking repeatedly both wakes the sandbox and follows its
 * progress. The other two only read. States other than ready are turned into empty, null or
 * explanatory answers rather than errors.
 */
import type { EnvironmentApp, EnvironmentStatus } from "#ipc/environment.ts";
import { textEnd } from "#shared/cut-text.ts";
import type { ReadyStatus, ThreadSandbox } from "./thread-sandbox.ts";

const STARTING_STEP = "Starting services, setup and apps";
/**
 * This limit holds for each log, while MAX_TEXT bounds all sections together.
 */
const LOG_LINES = 60;
const MAX_TEXT = 60_000;

/** The apps that a browser can open, also while they start or fail their checks. */
function openable({ apps }: ReadyStatus): { app: string; url: string }[] {
  // A stopped or crashed app is left out even if it still has a hostUrl. An app without a hostUrl
  // is dropped as well, whatever its status.
  const isThere = ({ status }: EnvironmentApp) => ["up", "starting", "unhealthy"].includes(status);
  return apps.flatMap((app) => (app.hostUrl && isThere(app) ? { app: app.name, url: app.hostUrl } : []));
}

/** Where the thread's apps can be opened. */
export async function previewOrigins(sandbox: ThreadSandbox, threadId: string): Promise<string[]> {
  const status = await sandbox.status(threadId);
  return status.state === "ready" ? openable(status).map(({ url }) => url) : [];
}

/** Has the sandbox's services and apps start if they don't run, and tells how they stand. */
export async function sandboxStatusFor(sandbox: ThreadSandbox, threadId: string): Promise<{ sandbox: object | null }> {
  // The start has to be requested before the status is read. The status may not show the start
  // yet, so the answer to the request is handed on and counts as starting by itself.
  const requested = await sandbox.requestStart(threadId, { heedsFailure: true });
  return { sandbox: localSandboxStatus(await sandbox.status(threadId), requested === "starting") };
}

function localSandboxStatus(status: EnvironmentStatus, wasRequested: boolean): object | null {
  // These are the values of a sandbox that runs with nothing pending; the cases below override
  // what differs. A project without apps keeps them all and so counts as running, with an empty
  // list of apps.
  const record = {
    status: "running",
    tier: null,
    running: true,
    runtimeState: "ready",
    appsStarting: false,
    appsStartingStep: null as string | null,
    provisioningStep: null,
    provisionError: null as string | null,
  };
  switch (status.state) {
    case "not-prepared":
      return null;
    case "none":
      return { ...record, apps: [], note: status.message ?? null };
    case "invalid":
    case "unavailable": {
      const provisionError = status.state === "invalid" ? `apps.yml cannot be used: ${status.message}` : status.message;
      return { ...record, status: "error", running: false, runtimeState: "error", provisionError, apps: [] };
    }
    case "ready": {
      const { apps, runtime, services, setupUnits = [], workspaceContainer } = status;
      const running = workspaceContainer === "running";
      // One sign of activity suffices. For a stopped container in runtime "workspace", a requested
      // start gives "provisioning" and "starting"; without one, the same status gives "suspended"
      // and "workspace_only".
      const appsStarting =
        wasRequested ||
        runtime === "starting" ||
        setupUnits.some((unit) => unit.running) ||
        [...apps, ...services].some((unit) => unit.status === "starting");
      return {
        ...record,
        // One that is being woken is on its way: whoever waits has to ask again.
        status: running ? "running" : appsStarting ? "provisioning" : "suspended",
        running,
        runtimeState: appsStarting ? "starting" : runtime === "workspace" ? "workspace_only" : "ready",
        appsStarting,
        appsStartingStep: appsStarting ? STARTING_STEP : null,
        health: Object.fromEntries(apps.map((app) => [app.name, app.status === "stopped" ? "exited" : app.status])),
        services: services.map(({ name, note, status }) => ({ name, note, status })),
        healthCheckedAt: new Date().toISOString(),
        apps: openable(status),
      };
    }
  }
}

/** The latest output of everything in the sandbox, as one text. */
export async function sandboxLogsFor(sandbox: ThreadSandbox, threadId: string): Promise<{ text: string }> {
  const status = await sandbox.status(threadId, { logLines: LOG_LINES });
  // This state comes first because its message may be absent and needs a fallback; the remaining
  // states that are not ready have a message to pass on.
  if (status.state === "none") return { text: status.message ?? "This project declares no apps (no apps.yml)." };
  if (status.state !== "ready") return { text: status.message };

  const { apps, runtime, services, setupUnits = [], workspaceContainer } = status;
  const notStarted =
    runtime === "workspace"
      ? " (workspace only: services and apps have not been started; SandboxStart starts them)"
      : "";
  // The sections run from apps to setups to services. When the text is too long its end is kept,
  // so the sandbox line and the first apps are lost first; the ellipsis comes on top of the limit.
  // Only apps get a placeholder for an empty log.
  const text = [
    `Sandbox: ${workspaceContainer}${notStarted}.`,
    ...apps.map(({ name, note, log, ...app }) =>
      section(`${name}: ${appState(app)}`, note, log?.length ? log : ["(no output yet)"]),
    ),
    ...setupUnits.map(({ name, log, ...unit }) => section(`setup ${name}: ${setupState(unit)}`, null, log)),
    ...services.map(({ name, status, note, log }) => section(`service ${name}: ${status}`, note, log)),
  ].join("\n\n");
  return { text: text.length > MAX_TEXT ? `…${textEnd(text, MAX_TEXT)}` : text };
}

/**
 * With neither note nor log, only the title line remains.
 */
function section(title: string, note: string | null, log: readonly string[] = []): string {
  return [`## ${title}${note ? ` — ${note}` : ""}`, ...log].join("\n");
}

/**
 * The comparison with null is strict, so a crash with exit code 0 still shows its code.
 */
function appState({ status, exitCode }: Pick<EnvironmentApp, "status" | "exitCode">): string {
  if (status === "error") return exitCode === null ? "CRASHED" : `CRASHED (exit ${exitCode})`;
  return status === "up" ? "ready" : status;
}

type SetupUnit = NonNullable<ReadyStatus["setupUnits"]>[number];

/**
 * Exit codes 0 and null both lead to the phase, so a finished unit reads "done" and one without a
 * phase "not run".
 */
function setupState({ running, exitCode, phase }: Pick<SetupUnit, "running" | "exitCode" | "phase">): string {
  if (running) return "running";
  return exitCode ? `failed (exit ${exitCode})` : (phase ?? "not run");
}
