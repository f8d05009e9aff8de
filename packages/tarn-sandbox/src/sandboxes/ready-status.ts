/*
 * Builds the "ready" status of a sandbox from its plan and from what was observed of its apps,
 * services and container. The observations come in as one object, and the result is a new record
 * in which lists are sliced and texts shortened to the shared limits. Apps and services go through
 * their own fitting functions, because some of their fields can be cut while others are dropped.
 * The list of readable setup logs comes from the plan alone and can also be asked for separately.
 */
import type { EnvironmentApp, EnvironmentService, EnvironmentStatus, RuntimeState } from "#ipc/environment.ts";
import { hostUrlSchema } from "#ipc/environment.ts";
import {
  ENVIRONMENT_WARNING_MAX,
  ENVIRONMENT_WARNINGS_MAX,
  ENVIRONMENT_LIMITS as LIMITS,
} from "#shared/sandbox/environment-limits.ts";
import { repoSetupUnit } from "#shared/sandbox/unit-names.ts";
import type { EnvironmentPlan } from "../definition/plan/environment-plan.ts";
import { clampNote } from "../definition/plan/services-plan.ts";
import { repoKey } from "../definition/plan/workspace-places.ts";
import type { SleepMark } from "./dependencies.ts";

type Ready = Extract<EnvironmentStatus, { state: "ready" }>;

/**
 * Everything here may still exceed the limits; the cutting happens in one place, when the record
 * is made. Null or undefined in the last three fields, and empty lists of setup units or secrets,
 * leave their keys out of the record.
 */
type Sightings = {
  path: string;
  plan: EnvironmentPlan;
  workspaceContainer: Ready["workspaceContainer"];
  portsPending: boolean;
  apps: EnvironmentApp[];
  services: EnvironmentService[];
  setupUnits: NonNullable<Ready["setupUnits"]>;
  secrets: NonNullable<Ready["secrets"]>;
  previewNotice: string | null;
  runtime: RuntimeState | undefined;
  asleep: SleepMark | null;
};

/** The setups whose logs can be read: the repositories' first, then those of units. */
export function setupLogsOf({ apps, repos, setupOnly }: EnvironmentPlan): { name: string; repo: string }[] {
  // The order matters to the status, which keeps only the first entries: when there are too many,
  // the setups of units drop out before those of repositories. Whatever has an empty setup gets no
  // entry.
  return [
    ...repos
      .filter(({ setup }) => setup.length > 0)
      .map(({ dir }) => ({ name: repoSetupUnit(dir), repo: repoKey(dir) })),
    ...[...apps, ...setupOnly]
      .filter(({ setup }) => setup.length > 0)
      .map(({ name, repoDir }) => ({ name, repo: repoKey(repoDir) })),
  ];
}

/**
 * The record that a window gets. An apps file may declare more, and longer, than the record holds, and a record that
 * holds too much reaches nobody, so everything is cut to fit.
 */
export function readyStatus(seen: Sightings): Ready {
  const { asleep, plan, portsPending, previewNotice, runtime, workspaceContainer } = seen;
  // Looks at the uncut list, so a service that did not run counts even when it lies past the limit
  // and is not shown. It adds "services" to the unsupported parts, where the set keeps it from
  // appearing twice.
  const notRuns = seen.services.some(({ status }) => status === "not-run");
  // Cuts the number first and then each text, so warnings past the limit are not clamped for
  // nothing.
  const warnings = plan.warnings
    .slice(0, ENVIRONMENT_WARNINGS_MAX)
    .map((warning) => clampNote(warning, ENVIRONMENT_WARNING_MAX));
  // Spreading a falsy value adds no key, so an optional field is absent rather than null or empty.
  return {
    ...(previewNotice && { previewNotice: clampNote(previewNotice) }),
    ...(runtime && { runtime }),
    ...(asleep && { asleep }),
    state: "ready",
    path: seen.path.slice(0, LIMITS.appsFilePath),
    workspaceContainer,
    portsPending,
    apps: seen.apps.slice(0, LIMITS.apps).map(fitApp),
    idle: plan.idle.slice(0, LIMITS.apps),
    services: seen.services.slice(0, LIMITS.services).map(fitService),
    repositories: plan.repositories.slice(0, LIMITS.repositories).map(({ dir, apps, services }) => ({
      dir,
      apps: apps.slice(0, LIMITS.apps),
      services: services.slice(0, LIMITS.services).map((name) => name.slice(0, LIMITS.serviceName)),
    })),
    setupLogs: setupLogsOf(plan).slice(0, LIMITS.setupLogs),
    unsupported: [...new Set([...plan.unsupported, ...(notRuns ? (["services"] as const) : [])])],
    ...(warnings.length > 0 && { warnings }),
    ...(seen.setupUnits.length > 0 && { setupUnits: seen.setupUnits.slice(0, LIMITS.setupUnits) }),
    ...(seen.secrets.length > 0 && { secrets: seen.secrets.slice(0, LIMITS.secrets) }),
  };
}

/**
 * The folder and the address are replaced by null when they do not fit, since a shortened one
 * would point somewhere else. Only the note is shortened.
 */
function fitApp(app: EnvironmentApp): EnvironmentApp {
  // Null is a valid state, an app without an address, so it skips the schema check.
  const isAddress = app.hostUrl === null || hostUrlSchema.safeParse(app.hostUrl).success;
  return {
    ...app,
    dir: app.dir !== null && app.dir.length > LIMITS.appDir ? null : app.dir,
    hostUrl: isAddress ? app.hostUrl : null,
    note: app.note && clampNote(app.note),
  };
}

/**
 * The name is cut to the same length as the service names under the repositories, so a long name
 * still reads the same in both places. A null or empty note stays as it is.
 */
function fitService(service: EnvironmentService): EnvironmentService {
  const { image, name, note } = service;
  return {
    ...service,
    name: name.slice(0, LIMITS.serviceName),
    image: image.slice(0, LIMITS.image),
    note: note && clampNote(note),
  };
}
