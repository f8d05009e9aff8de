import type { EnvConfigDivergence } from "#ipc/environment.ts";
import { cutText } from "#shared/cut-text.ts";
import { ENVIRONMENT_LIMITS as LIMITS } from "#shared/sandbox/environment-limits.ts";
import type { Controller } from "../../facade/controller.ts";
import { repositoryLabel } from "./environment-config.ts";

/** Where the apps files of threads and projects are found. */
export type EnvironmentSources = Pick<
  Controller,
  "projects" | "workspaces" | "workspaceEnvironmentConfig" | "workspaceRepoDirs"
>;

/** Names the repositories for which the thread has an apps file of its own that says something else than the project's. */
export async function localEnvironmentDivergence(
  controller: EnvironmentSources,
  threadId: string,
): Promise<EnvConfigDivergence> {
  const workspace = controller.workspaces.forThread(threadId);
  if (workspace?.status !== "prepared") return [];
  const { name } = controller.projects.get(workspace.projectId);
  const project = { name, repoDirs: controller.workspaceRepoDirs(workspace) };
  const { configs } = await controller.workspaceEnvironmentConfig(workspace.id);
  return (
    configs
      // What the project has can't be told while its folder is out of reach.
      .filter(
        ({ baseline, divergesFromProject, isKept }) =>
          // One that the thread only began with says nothing about what others should have.
          divergesFromProject && (baseline.ok || (baseline.reason === "missing" && !isKept)),
      )
      .slice(0, LIMITS.divergences)
      .map(({ dir, isKept, projectAppsYaml }) => ({
        repo: cutText(repositoryLabel(project, dir), LIMITS.repository),
        status: isKept ? "kept" : projectAppsYaml?.trim() ? "diverged" : "project_unset",
      }))
  );
}
