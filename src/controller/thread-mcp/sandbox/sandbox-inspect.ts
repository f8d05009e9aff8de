/*
 * Answers a run's question about its sandbox with one plain object. The sandbox's status is read
 * once, narrowed to the app or service that was asked about, and then shaped by pure helpers into
 * a summary, an inspection with log tails, and notes on what is absent. A status other than ready
 * leaves early with null for both parts and an explanation instead. Log lines are fetched only if
 * their text will be shown, and the character limit is applied afterwards, to the joined lines.
 */
import type { z } from "zod";
import type { EnvironmentService, EnvironmentStatus, TierBuild } from "#ipc/environment.ts";
import type { sandboxInspectBodySchema } from "#lib/mcp/tools/sandbox.ts";
import { splitUnitLog } from "#sandbox/adapters/docker/apps/setup-log.ts";
import { textEnd } from "#shared/cut-text.ts";
import { repoOfSetupUnit } from "#shared/sandbox/unit-names.ts";
import type { ReadyStatus, ThreadSandbox } from "./thread-sandbox.ts";

/**
 * Bounds how many lines are requested from the sandbox. The question's max_bytes then cuts the
 * joined text further, so a large max_bytes cannot yield more than these lines hold.
 */
const LOG_LINES = 500;

type Question = z.infer<typeof sandboxInspectBodySchema>;
type SetupUnit = NonNullable<ReadyStatus["setupUnits"]>[number];

/** Tells a run how its thread's sandbox stands, as far as it asks. `build` is the latest one of the project's images. */
export async function sandboxInspect(
  sandbox: ThreadSandbox,
  threadId: string,
  question: Question,
  build: TierBuild | null,
): Promise<object> {
  // Without log lines in the status, the helpers below fall back to empty lists, so an answer
  // without content may also have null as lastLine.
  const status = await sandbox.status(threadId, showsLogs(question) ? { logLines: LOG_LINES } : {});
  const operation = sandbox.rebuildStatus(threadId, question.operation_id);
  // The rebuild operation is reported here too, since a rebuild can be asked about while nothing
  // is ready. Past this line the type is narrowed to ReadyStatus, which the helpers rely on.
  if (status.state !== "ready") return { operation, sandbox: null, inspection: null, ...whyNothingRuns(status) };

  const { app } = question;
  // Without an app in the question everything matches. A setup unit answers to its raw name as
  // well as its shown one, so both ".repo-setup@api" and "repo:api" find the same unit.
  const isAsked = (...names: string[]) => app === undefined || names.includes(app);
  const asked = {
    apps: status.apps.filter(({ name }) => isAsked(name)),
    services: status.services.filter(({ name }) => isAsked(name)),
    setupUnits: (status.setupUnits ?? []).filter(({ name }) => isAsked(name, setupUnitName(name))),
  };
  // One match in any of the three groups is enough. The summary is still built from the whole
  // status, so an unknown name empties the inspection but not the list of apps.
  const isKnown = Object.values(asked).some((units) => units.length > 0);
  return {
    operation,
    sandbox: summaryOf(status),
    inspection: inspectionOf(asked, question),
    ...(app !== undefined && !isKnown && { note: `apps.yml declares no startable app or service named ${app}.` }),
    ...whatIsMissing(status),
    ...imageBuildNotes(build),
  };
}

/**
 * The log entries are of kind "setup" or "startup", so "other" matches none of them; it also
 * withholds the text of service logs.
 */
const showsLogs = (question: Question) => question.include_content && question.log_kind !== "other";

/**
 * The states without a case of their own pass on just their message. Only "none" has a fallback
 * text, because its message may be absent.
 */
function whyNothingRuns(status: Exclude<EnvironmentStatus, ReadyStatus>): object {
  switch (status.state) {
    case "invalid":
      return {
        validationError: status.message,
        note: `The project's apps.yml cannot be used, so no apps or services run: ${status.message} \`environment_config_get\` shows the file with the schema reference; fix it with \`environment_config_save\`.`,
      };
    case "none":
      return {
        note: `${status.message ?? "This project has no apps.yml, so it declares no apps for this sandbox."} \`environment_config_get\` has the schema reference; \`environment_config_save\` writes one.`,
      };
    default:
      return { note: status.message };
  }
}

function summaryOf(status: ReadyStatus): object {
  const { apps, portsPending, runtime, services, setupUnits = [], workspaceContainer } = status;
  return {
    status: workspaceContainer,
    running: workspaceContainer === "running",
    appsStarting:
      runtime === "starting" ||
      [...apps, ...services].some(({ status }) => status === "starting") ||
      setupUnits.some(({ running }) => running),
    portsPending,
    apps: apps.map(({ name, containerUrl, port, hostUrl }) => ({
      app: name,
      url: containerUrl,
      port,
      hostUrl: hostUrl && new URL(hostUrl).origin,
    })),
  };
}

/**
 * Unlike in ReadyStatus, the setup units are required here: the caller has already turned an
 * absent list into an empty one.
 */
type Asked = Pick<ReadyStatus, "apps" | "services"> & { setupUnits: SetupUnit[] };

function inspectionOf(asked: Asked, question: Question): object {
  const { apps, services, setupUnits } = asked;
  return {
    health: Object.fromEntries(apps.map(({ name, status }) => [name, status])),
    apps: apps.map(({ name, status, exitCode, note, startedAt, readyAt }) => ({
      name,
      status,
      exitCode,
      note,
      startedAt,
      readyAt,
    })),
    ...(setupUnits.length > 0 && {
      setup: setupUnits.map((unit) => {
        // The shown name and the derived status replace the raw name, while phase and exitCode
        // stay beside them so that the status can be checked against its sources.
        const { name, phase, running, exitCode } = unit;
        return { name: setupUnitName(name), phase, running, exitCode, status: setupUnitStatus(unit) };
      }),
    }),
    logs: logEntries(asked, question),
    services: services.map((service) => serviceEntry(service, question)),
  };
}

/** The setups of repositories go by names that no app can have. */
function setupUnitName(unit: string): string {
  const repo = repoOfSetupUnit(unit);
  // Undefined and null mean different things here: undefined is a unit that belongs to no
  // repository and keeps its name, null is a repository setup without a name of its own. A loose
  // check for both would merge them.
  if (repo === undefined) return unit;
  return repo === null ? "repo" : `repo:${repo}`;
}

/**
 * The order of the checks matters: a running unit is "running" whatever exit code it carries. Exit
 * codes 0 and null both fall through to the phase, so a unit that is not running, has no exit code
 * and is in phase "setup" comes out as "stopped".
 */
function setupUnitStatus({ running, exitCode, phase }: SetupUnit): string {
  if (running) return "running";
  if (exitCode) return "failed";
  if (phase === null) return "pending";
  return phase === "done" ? "done" : "stopped";
}

function logEntries({ apps, setupUnits }: Asked, question: Question): object[] {
  const { log_kind: wanted, include_content, max_bytes } = question;
  // The path is built from the raw unit name, not the shown one: "repo:api" has its log under
  // ".repo-setup@api". The content key is left out entirely if it was not asked for, but lastLine
  // stays.
  const entry = (unit: string, kind: "setup" | "startup", lines: readonly string[]) => ({
    name: setupUnitName(unit),
    kind,
    path: `/run/tarn/apps/${unit}/log`,
    ...(include_content && { content: endOfLog(lines, max_bytes) }),
    lastLine: lines.at(-1) ?? null,
  });
  const entries = [
    ...apps.flatMap(({ name, log = [], phase = null }) => {
      // An app's single log holds setup and startup output, which is split here. The startup entry
      // is there even when empty, whereas a setup entry appears only if setup lines were found.
      const { latestSetup, startup } = splitUnitLog(log, phase);
      const started = entry(name, "startup", startup);
      return latestSetup.length > 0 ? [entry(name, "setup", latestSetup), started] : [started];
    }),
    ...setupUnits.map(({ name, log = [] }) => entry(name, "setup", log)),
  ];
  return entries.filter(({ kind }) => wanted === "all" || wanted === kind);
}

/** What of a log's end fits into so many characters. */
export function endOfLog(lines: readonly string[] = [], length: number): string {
  // The cut counts characters, line breaks included, and may fall inside a line: with a length of
  // 9, a log ending in "web ===" and "npm ci" gives "==", a line break and "npm ci".
  return textEnd(lines.join("\n"), length);
}

/**
 * A status that has no entry here, such as "not-run", is reported with null as its health.
 */
const SERVICE_HEALTH: Partial<Record<EnvironmentService["status"], string>> = {
  up: "healthy",
  starting: "starting",
  unhealthy: "unhealthy",
};

/**
 * A service without a kind gets neither host nor logs. Truncation is judged on the joined text
 * before the cut: "ready to accept" has 15 characters, so with max_bytes 9 it is marked as
 * truncated and shows "to accept". A note takes precedence over the status text.
 */
function serviceEntry(service: EnvironmentService, question: Question): object {
  const { name, image, kind, status, exitCode, host, note, log = [] } = service;
  const whole = log.join("\n");
  return {
    name,
    container: name,
    image,
    state: status,
    status: note ?? (status === "up" ? ["running", ...(host ? [`on ${host}`] : [])].join(" ") : status),
    health: SERVICE_HEALTH[status] ?? null,
    exitCode,
    ...(kind && { host }),
    ...(kind &&
      showsLogs(question) && {
        logsTruncated: whole.length > question.max_bytes,
        logs: textEnd(whole, question.max_bytes),
      }),
  };
}

/** What the apps file asks for that the run will not find, and what helps. */
function whatIsMissing({ services, warnings, unsupported, portsPending }: ReadyStatus): object {
  // These are taken from the full status rather than the narrowed one, so the note appears even if
  // the question was about another app.
  const notRun = services.filter(({ status }) => status === "not-run").map(({ name, note }) => `${name} (${note})`);
  return {
    ...(notRun.length > 0 && { servicesNote: `Services Tarn Local does not run: ${notRun.join("; ")}` }),
    ...(warnings && { configWarnings: warnings }),
    ...(unsupported.length > 0 && {
      unsupported,
      unsupportedNote: `Tarn Local does not run these parts of apps.yml yet: ${unsupported.join(", ")}. Commands that need them will fail; say so instead of inventing a workaround.`,
    }),
    ...(portsPending && {
      portsNote:
        "apps.yml declares ports this container does not publish yet, so those apps have no preview URL (hostUrl) and the person cannot open them from their computer. `sandbox_rebuild` makes a new container that publishes them (the workspace and the services' data stay; every setup runs and the apps launch).",
    }),
  };
}

function imageBuildNotes(build: TierBuild | null): object {
  // This also covers a null build, whose tier reads as undefined. Below, whatever is neither
  // "ready" nor "building" is worded as a failure, so a new build state would need its own branch.
  if (build?.tier !== "L2" || build.state === "ready") return {};
  const { state, label, step, startedAt } = build;
  const doing = step ? `${label} (step ${step})` : label;
  return {
    prebuild: { state, doing, startedAt },
    prebuildNote:
      state === "building"
        ? `The project's prebuilt image (dependencies installed, services seeded) is building in the background: ${doing}. It does not change this sandbox; apps started here now run their own setup, which competes with it for the machine. If the task does not need the apps yet, carry on with code and start them later.`
        : `The project's prebuilt image failed to build (${label}), so new sandboxes run every setup themselves. That build runs the same setup as this sandbox: the same failure may show here.`,
  };
}
