/*
 * Turns an environment status into what the Logs pane lists: a target for each app and service and
 * for the setups that belong to no app. A caller first asks `setupsToRead` which setup logs it
 * must fetch, then hands those texts to `logsView` with the same status. Apps and services take
 * their state from the environment cards, while the state of a setup is worked out from its log
 * text.
 */
import type { EnvironmentStatus } from "#ipc/environment.ts";
import { statusTones, type Tone } from "#kit/tones.ts";
import { type SetupOutcome, setupOutcome } from "#shared/sandbox/setup-outcome.ts";
import { isRepoSetupUnit, repoOfSetupUnit } from "#shared/sandbox/unit-names.ts";
import { type EnvironmentCard, environmentCards } from "./environment-cards.ts";
import type { AppAction, ReadyEnvironment } from "./environment-client.ts";
import { emptyMessage, lacksApps } from "./environment-view.ts";

export type LogTarget = Pick<
  EnvironmentCard,
  "key" | "kind" | "name" | "repo" | "dotClass" | "statusLabel" | "statusVariant" | "processRunning"
> & {
  label: string;
  content: string;
  /** There for an app that has a setup log too; its text is read when it is opened. */
  setup?: { content: string };
  actions: AppAction[];
};

/**
 * `message` and `lacksApps` are set when the environment is not ready, `notice` and
 * `controlsEnabled` when it is.
 */
export type LogsView = {
  targets: LogTarget[];
  running: boolean;
  controlsEnabled?: boolean;
  notice?: string;
  message?: string;
  lacksApps?: boolean;
};

const outcomeTones: Record<SetupOutcome["state"], Tone> = {
  succeeded: "success",
  failed: "danger",
  incomplete: "attention",
  "not-run": "neutral",
};

type SetupLog = NonNullable<ReadyEnvironment["setupLogs"]>[number];

/** The setups whose logs do not come with the status, because apps that start waited for them. */
export function setupsToRead(status: EnvironmentStatus): string[] {
  if (status.state !== "ready") return [];
  // With the app `web`, the unit `.repo-setup@api` and setup logs for these two and for
  // `.repo-setup@site`, just the last name is returned.
  const told = new Set([...status.apps, ...(status.setupUnits ?? [])].map(({ name }) => name));
  return (status.setupLogs ?? []).flatMap(({ name }) => (told.has(name) ? [] : [name]));
}

/**
 * What the Logs pane shows: the logs of a thread's sandbox, in the order of its repositories. `setups` holds those that
 * were read by themselves.
 */
export function logsView(status: EnvironmentStatus, setups: ReadonlyMap<string, string> = new Map()): LogsView {
  if (status.state !== "ready")
    return { targets: [], running: false, message: emptyMessage(status), lacksApps: lacksApps(status) };
  // Without `setupLogs` the list is made from the setup units, and a unit that names no repository
  // is filed under ".".
  const setupLogs =
    status.setupLogs ?? (status.setupUnits ?? []).map(({ name }) => ({ name, repo: repoOfSetupUnit(name) ?? "." }));
  const withSetup = new Set(setupLogs.map(({ name }) => name));
  // A setup with the name of an app gets no target of its own, as it would show the same log
  // twice.
  const apps = new Set(status.apps.map(({ name }) => name));
  // Setup cards are left out because setups get their targets from `setupLogs`. A fetched text is
  // used even if it is empty; the lines in the status stand in only for a setup that is not in the
  // map.
  const targets = [
    ...environmentCards(status)
      .filter(({ kind }) => kind !== "setup")
      .map((card) => processTarget(status, card, withSetup.has(card.name))),
    ...setupLogs
      .filter(({ name }) => !apps.has(name))
      .map((log) =>
        setupTarget(log, setups.get(log.name) ?? logLinesOf(status, { kind: "setup", name: log.name }).join("\n")),
      ),
  ];
  const repos = (status.repositories ?? []).map(({ dir }) => dir);
  const kinds = ["app", "setup", "service"];
  // The kind decides only between targets whose repositories rank the same. A repository that is
  // not listed has the index -1 and so stands before the listed ones.
  return {
    targets: targets.sort(
      (a, b) =>
        repos.indexOf(a.repo ?? ".") - repos.indexOf(b.repo ?? ".") || kinds.indexOf(a.kind) - kinds.indexOf(b.kind),
    ),
    running: status.workspaceContainer === "running",
    controlsEnabled: true,
    notice:
      "Service controls and rerun setup are not available here. Ask the agent in this thread to change services or run setup.",
  };
}

/** The log lines that came with the status. */
export function logLinesOf(status: ReadyEnvironment, { kind, name }: Pick<EnvironmentCard, "kind" | "name">): string[] {
  const processes = { app: status.apps, service: status.services, setup: status.setupUnits ?? [] }[kind];
  return processes.find((process) => process.name === name)?.log ?? [];
}

function processTarget(status: ReadyEnvironment, card: EnvironmentCard, hasSetup: boolean): LogTarget {
  const { key, kind, name, repo, dotClass, statusLabel, statusVariant, processRunning } = card;
  return {
    key,
    kind,
    name,
    label: name,
    repo,
    dotClass,
    statusLabel,
    statusVariant,
    processRunning,
    content: logLinesOf(status, card).join("\n"),
    ...(kind === "app" && hasSetup && { setup: { content: "" } }),
    actions: kind === "app" ? ["start", "stop", "restart"] : [],
  };
}

/**
 * The log text is the only source for the state shown here, so a setup without lines to go by
 * can't be told from the unit's own exit code.
 */
function setupTarget({ name, repo }: SetupLog, content: string): LogTarget {
  const outcome = setupOutcome(content);
  const tone = outcomeTones[outcome.state];
  return {
    key: `setup:${name}`,
    kind: "setup",
    name,
    label: isRepoSetupUnit(name) ? "repository setup" : `${name} setup`,
    repo,
    dotClass: statusTones[tone].dot,
    statusLabel: outcomeLabel(outcome),
    statusVariant: tone,
    processRunning: false,
    content,
    actions: [],
  };
}

/**
 * An exit code of 127 reads "failed (exit 127)"; "succeeded" and "incomplete" are shown as they
 * are.
 */
function outcomeLabel(outcome: SetupOutcome): string {
  if (outcome.state === "failed") return `failed (exit ${outcome.exitCode})`;
  return outcome.state === "not-run" ? "not run" : outcome.state;
}
