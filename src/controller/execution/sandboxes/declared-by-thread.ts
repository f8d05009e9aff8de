import { sandboxSecretRepoSchema } from "#ipc/sandbox-secret-fields.ts";
import { emptyConfig } from "#sandbox/definition/apps-config.ts";
import type { DeclaredSecrets } from "#sandbox/secrets/declared-secrets.ts";
import { declaredSecrets } from "#sandbox/secrets/declared-secrets.ts";
import type { Controller } from "../../facade/controller.ts";

/** Where the apps files of threads are found. */
export type SecretDeclarations = Pick<
  Controller,
  "threads" | "workspaces" | "workspaceEnvironmentConfig" | "projectEnvironmentConfig"
>;

/** The secrets that the apps files of a thread declare: those of its copy, or of the project while it has none. */
export async function threadDeclaredSecrets(
  controller: SecretDeclarations,
  threadId: string,
): Promise<DeclaredSecrets[]> {
  const { projectId } = controller.threads.get(threadId);
  const workspace = controller.workspaces.forThread(threadId);
  const { configs } =
    workspace?.status === "prepared"
      ? await controller.workspaceEnvironmentConfig(workspace.id)
      : await controller.projectEnvironmentConfig(projectId);
  return (
    configs
      .map(({ dir, effective }) => declaredSecrets(dir, effective.ok ? effective.config : emptyConfig()))
      // The sandbox leaves out folders that it can't name.
      .filter(({ repo }) => sandboxSecretRepoSchema.safeParse(repo).success)
  );
}
