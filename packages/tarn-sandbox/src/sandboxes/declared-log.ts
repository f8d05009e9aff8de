/*
 * Fetches the last lines of an app, service or setup log, after checking that the plan declares
 * the name. Services are read from their own containers, apps and setups from the workspace
 * container, through a separate reader when it does not run. A setup log that is empty in a
 * running container is searched for in app logs as well. Finding nothing gives an empty string,
 * while a request that can't be served throws SandboxRefused.
 */
import { ENVIRONMENT_LIMITS as LIMITS } from "#shared/sandbox/environment-limits.ts";
import { repoOfSetupUnit } from "#shared/sandbox/unit-names.ts";
import { legacySetupLog } from "../adapters/docker/apps/setup-log.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import type { EnvironmentPlan } from "../definition/plan/environment-plan.ts";
import type { RunService } from "../definition/plan/services-plan.ts";
import type { LoadedEnvironment } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";
import { setupLogsOf } from "./ready-status.ts";
import { SandboxRefused } from "./sandbox-refused.ts";

export type LogRequest = { kind: "app" | "service" | "setup"; name: string; lines?: number | undefined };

/** Reads the end of a log that the apps files declare. No container and no path can be named. */
export async function declaredLog(
  context: EngineContext,
  loaded: LoadedEnvironment,
  { kind, name, lines = LIMITS.logLines }: LogRequest,
): Promise<string> {
  if (loaded.kind !== "ok") throw new SandboxRefused("This sandbox has no readable environment config yet.");
  const { plan, workspace } = loaded;
  // In a build without services this list is empty, so a service log is refused below before
  // serviceLog relies on containers.services.
  const services = context.servicePlan(plan).run;
  const declared = { app: plan.apps, service: services, setup: setupLogsOf(plan) }[kind];
  if (!declared.some((one) => one.name === name))
    throw new SandboxRefused("That log is not declared in this sandbox’s environment config.");
  const running = await context.runningTarget(workspace.id);
  // Rounds down and keeps the count between 1 and the limit: 12.7 becomes 12, and 0 or -5 becomes
  // 1.
  const count = Math.min(LIMITS.logLines, Math.max(1, Math.floor(lines)));
  const target = typeof running === "string" ? await context.sleepingTarget(workspace.id) : running.target;
  if (!target) throw new SandboxRefused("The workspace container is not running. Start an app to read its logs.");
  // Comes before the check for a sleeping workspace, since the target serves here only to find the
  // service's own container.
  if (kind === "service") {
    const service = services.find((one) => one.name === name)!;
    return serviceLog(context, { ...target, workspaceId: workspace.id }, service, count);
  }
  const { sleeping } = context.deps.containers;
  // Without a reader for sleeping containers the log counts as empty.
  if (typeof running === "string") return (await sleeping?.log(target, name, kind, count)) ?? "";
  const content = await context.deps.containers.apps.logTail(target, name, kind, count);
  return content === "" && kind === "setup" ? setupLogOfApps(context, target, plan, name, count) : content;
}

async function serviceLog(
  { deps }: EngineContext,
  target: ContainerTarget & { workspaceId: string },
  service: RunService,
  lines: number,
): Promise<string> {
  const { containers } = deps.containers.services!;
  const state = (await containers.states(target, [service])).get(service.name);
  // A declared service may have no container yet, which is no error.
  if (!state?.exists) return "";
  if (state.foreign) throw new SandboxRefused("That container is not this sandbox’s service.");
  // Cuts from the front, so the newest output stays and the first line may be incomplete.
  return (await containers.logs(target, service.name, lines)).join("\n").slice(-LIMITS.logContent);
}

/** Containers of before kept no logs of setups: those are in the logs of the apps that ran them. */
async function setupLogOfApps(
  { deps }: EngineContext,
  target: ContainerTarget,
  plan: EnvironmentPlan,
  unit: string,
  lines: number,
): Promise<string> {
  const repoDir = repoOfSetupUnit(unit);
  const carriers = [...plan.apps, ...plan.setupOnly].filter((app) => app.repoDir === repoDir).map(({ name }) => name);
  // The unit's own log goes first, then those of the apps and setup-only entries of the same
  // repository. They are read one by one, and the first match ends the search.
  for (const name of [unit, ...carriers]) {
    const found = legacySetupLog(await deps.containers.apps.logTail(target, name, "app", lines), unit);
    if (found) return found;
  }
  return "";
}
