import type { ContainerTarget } from "../adapters/docker/runner.ts";
import type { PortMapping } from "../adapters/docker/workspace/receipt.ts";
import type { EnvironmentPlan } from "../definition/plan/environment-plan.ts";
import type { ServicesPlan } from "../definition/plan/services-plan.ts";
import { pause, timed } from "../timing.ts";
import type { EngineDependencies, SandboxWorkspace } from "./dependencies.ts";

const NO_SERVICES = "This build does not run services.";

/** A workspace's container: the one that runs, or why there is none to ask. */
export type RunningTarget = "none" | "stopped" | { target: ContainerTarget; ports: PortMapping[] };

/** What every part of the sandboxes' engine works with. */
export type EngineContext = ReturnType<typeof engineContext>;

export function engineContext(deps: EngineDependencies) {
  const { containers, options = {}, sandboxes } = deps;

  const exists = (workspace: SandboxWorkspace, path: string) => sandboxes.exists(workspace, path).catch(() => false);

  return {
    deps,
    log: (line: string) => deps.log?.(line),
    fetch: options.fetch ?? fetch,
    now: options.now ?? Date.now,
    sleep: options.sleep ?? pause,
    timed: <Result>(label: string, work: () => Promise<Result>) => timed((line) => deps.log?.(line), label, work),

    /** The project of the thread that the workspace belongs to; null when either is gone. */
    projectOfWorkspace(workspaceId: string): string | null {
      const sandboxId = sandboxes.sandboxOfWorkspace(workspaceId);
      try {
        return sandboxId && sandboxes.projectOf(sandboxId);
      } catch {
        return null;
      }
    },

    /** Fails when Docker can't be found. */
    async runningTarget(workspaceId: string): Promise<RunningTarget> {
      const entry = containers.workspace.receipt(workspaceId);
      if (entry?.phase !== "created" && entry?.phase !== "running") return "none";
      const { receipt, phase } = entry;
      const location = await containers.workspace.location();
      if (receipt.daemonId !== location.daemonId) return "none";
      if (phase !== "running") return "stopped";
      return { target: { container: receipt.name, endpoint: location.endpoint }, ports: receipt.ports ?? [] };
    },

    /** Where a container is that does not run. */
    async sleepingTarget(workspaceId: string): Promise<ContainerTarget | null> {
      const entry = containers.workspace.receipt(workspaceId);
      if (entry?.phase !== "created") return null;
      const { endpoint } = await containers.workspace.location();
      return { container: entry.receipt.name, endpoint };
    },

    exists,

    /** Those of the units whose own condition is met. */
    async presentApps<Unit extends { whenExists: string | null }>(
      workspace: SandboxWorkspace,
      units: readonly Unit[],
    ): Promise<Unit[]> {
      const present = await Promise.all(
        units.map(({ whenExists }) => whenExists === null || exists(workspace, whenExists)),
      );
      return units.filter((_, index) => present[index]);
    },

    /** The services as this build runs them. */
    servicePlan({ services, unknown }: Pick<EnvironmentPlan, "services" | "unknown">): ServicesPlan {
      if (containers.services || services.run.length === 0) return { ...services, unknown };
      const refused = services.run.map(({ name, image }) => ({ name, image, reason: NO_SERVICES }));
      return { ...services, unknown, run: [], notRun: [...refused, ...services.notRun] };
    },
  };
}
