/*
 * Turns the status of a ready sandbox into one flat list of cards with the same shape, whatever
 * kind of process they stand for. Each builder takes one entry of the status and the folder of its
 * repository, gets the look from describeStatus and passes its details through facts, which drops
 * the empty ones. Nothing is kept between calls, so a new status gives a whole new list.
 */
import type { EnvironmentApp, EnvironmentService } from "#ipc/environment.ts";
import type { Tone } from "#kit/tones.ts";
import { repoOfSetupUnit } from "#shared/sandbox/unit-names.ts";
import { formatDuration } from "../../base/format-duration.ts";
import type { AppAction, ReadyEnvironment } from "./environment-client.ts";
import { describeStatus, type ProcessStatus } from "./process-status.ts";

export type Fact = { label: string; value: string };
type SetupUnit = NonNullable<ReadyEnvironment["setupUnits"]>[number];

export type EnvironmentCard = {
  /**
   * The prefix of the kind keeps an app and a service of the same name apart.
   */
  key: string;
  kind: "app" | "service" | "setup";
  name: string;
  /** The folder of the repository that declares it, "." for the workspace's root. */
  repo: string | undefined;
  url?: string;
  dotClass: string;
  statusLabel: string;
  statusVariant: Tone;
  processRunning: boolean;
  /** It never started, since the setup before it failed. */
  setupFailed?: boolean;
  exitCode: number | null;
  /** Inside the container. */
  port: number | null;
  note: string | null;
  actions: AppAction[];
  details: Fact[];
};

/** A card for each app, service and setup of a sandbox. */
export function environmentCards(status: ReadyEnvironment): EnvironmentCard[] {
  // Apps come first, then services, then setups; a status without setup units simply adds no cards
  // for them.
  return [
    ...status.apps.map((app) => appCard(app, repoOfApp(status, app.name))),
    ...status.services.map((service) => serviceCard(service, repoOfService(status, service.name))),
    ...(status.setupUnits ?? []).map((unit) => setupCard(unit, repoOfUnit(status, unit.name))),
  ];
}

function appCard(app: EnvironmentApp, repo: string | undefined): EnvironmentCard {
  // Zero stands for unknown. A missing time gives 0, and an unreadable one gives NaN, which fails
  // the "> 0" test below just as a negative span does, so "Ready in" is left out.
  const readyAfterMs = app.startedAt && app.readyAt ? Date.parse(app.readyAt) - Date.parse(app.startedAt) : 0;
  return {
    key: `app:${app.name}`,
    kind: "app",
    name: app.name,
    repo,
    ...(app.hostUrl && { url: app.hostUrl }),
    statusLabel: app.status,
    ...describeStatus(app.status),
    setupFailed: app.status === "error" && app.phase === "setup",
    exitCode: app.exitCode,
    port: app.port,
    note: app.note,
    actions: ["start", "restart", "stop"],
    details: facts({
      URL: app.hostUrl,
      Port: app.port ?? "not exposed",
      Directory: app.dir,
      Phase: app.phase,
      "Exit code": app.exitCode,
      "Ready in": readyAfterMs > 0 ? formatDuration(readyAfterMs) : null,
      Note: app.note,
    }),
  };
}

function serviceCard(service: EnvironmentService, repo: string | undefined): EnvironmentCard {
  return {
    key: `svc:${service.name}`,
    kind: "service",
    name: service.name,
    repo,
    statusLabel: service.status,
    ...describeStatus(service.status),
    exitCode: service.exitCode,
    port: service.port,
    note: service.note,
    actions: [],
    details: facts({
      Image: service.image,
      Port: service.port,
      Address: service.host,
      "Exit code": service.exitCode,
      Note: service.note,
    }),
  };
}

function setupCard(unit: SetupUnit, repo: string | undefined): EnvironmentCard {
  // The condition picks the colours, while the label is worded for a setup: a unit that ended with
  // exit code 0 in phase "done" has the condition "up" but reads "done". The label and
  // processRunning have to follow the spread, so that they win over what describeStatus may give.
  const condition = setupCondition(unit);
  return {
    key: `setup:${unit.name}`,
    kind: "setup",
    name: unit.name,
    repo,
    ...describeStatus(condition),
    statusLabel: unit.running ? "running" : condition === "up" ? "done" : condition,
    processRunning: unit.running,
    exitCode: unit.exitCode,
    port: null,
    note: null,
    actions: [],
    details: facts({ Phase: unit.phase, "Exit code": unit.exitCode }),
  };
}

/**
 * The order decides: a running unit is "starting" whatever exit code it carries. Exit codes 0 and
 * null both fall through to the phase, so 0 in another phase than "done" gives "stopped", while 2
 * gives "error".
 */
function setupCondition({ running, exitCode, phase }: SetupUnit): ProcessStatus {
  if (running) return "starting";
  if (exitCode) return "error";
  return phase === "done" ? "up" : "stopped";
}

function repoOfApp({ repositories }: ReadyEnvironment, name: string): string | undefined {
  return repositories?.find(({ apps }) => apps.includes(name))?.dir;
}

function repoOfService({ repositories }: ReadyEnvironment, name: string): string | undefined {
  return repositories?.find(({ services }) => services.includes(name))?.dir;
}

function repoOfUnit(status: ReadyEnvironment, name: string): string | undefined {
  const dir = repoOfSetupUnit(name);
  // Undefined means that the name is not tied to a repository by itself, so it is looked up as an
  // app's name; null means the root, written ".".
  return dir === undefined ? repoOfApp(status, name) : (dir ?? ".");
}

/** Leaves out what has no value. */
export function facts(values: Record<string, string | number | null | undefined>): Fact[] {
  // Zero is a value and stays, so an exit code of 0 is shown as "0". The facts keep the order in
  // which the caller wrote the labels.
  return Object.entries(values).flatMap(([label, value]) =>
    value === null || value === undefined || value === "" ? [] : [{ label, value: String(value) }],
  );
}
