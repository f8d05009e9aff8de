/*
 * Turns what a prepared workspace declares into one result: nothing declared, an invalid file, or
 * a plan with its warnings. The config is read first, the plan is made from the repositories that
 * could be read, and the warnings of both steps are joined. A broken repository beside readable
 * ones does not fail the load.
 */
import { declaredPlan, isUsableRepoDir } from "../definition/plan/declared-plan.ts";
import type { LoadedEnvironment, SandboxWorkspace } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";
import type { RuntimePlans } from "./runtime-plans.ts";

const NOT_UNTIL_FIXED = "Its apps and setup do not run until it is fixed.";

/** Reads what a workspace's repositories declare, and plans what its sandbox runs. */
export async function loadEnvironment(
  { deps }: EngineContext,
  plans: RuntimePlans,
  workspace: SandboxWorkspace | null,
): Promise<LoadedEnvironment> {
  if (workspace?.status !== "prepared") return { kind: "not-prepared" };
  const read = await deps.sandboxes.readConfig(workspace.id);
  if (!read.ok) {
    const { message, path, reason, ignored } = read;
    // A missing file means that nothing is declared, which is no error.
    if (reason !== "missing") return { kind: "invalid", path, message };
    return { kind: "none", ...(ignored && { message: ignored }) };
  }

  const services = read.repos.flatMap(({ config }) => config.services);
  const plan = await declaredPlan(read.repos, () => plans.presetSecret(workspace.id, { services }));
  const warnings = [
    ...read.repos
      .filter(({ dir }) => !isUsableRepoDir(dir))
      .map(
        ({ dir }) =>
          `${dir}: The sandbox takes only folders named with letters, digits, ".", "_" and "-", so its apps and setup do not run.`,
      ),
    ...read.problems.map(({ dir, message }) => `${dir}: ${message} ${NOT_UNTIL_FIXED}`),
    ...read.ignored,
  ];
  // One broken repository is enough to mark the plan as unknown, since its own declarations are
  // not in there.
  const isPartial = read.problems.length > 0;
  return {
    kind: "ok",
    workspace,
    path: read.path,
    files: read.repos.flatMap(({ dir, source }) => (source === null ? [] : { dir, source })),
    isPartial,
    plan: { ...plan, unknown: plan.unknown || isPartial, warnings: [...warnings, ...plan.warnings] },
  };
}
