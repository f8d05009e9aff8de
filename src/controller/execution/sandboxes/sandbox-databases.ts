/*
 * Gathers what is needed to reach a sandbox's databases: its services, a shell into its container
 * and a check for file paths. Without a target there is no shell, but the rest is still returned.
 * Docker commands run inside the engine's `using` for the thread.
 */
import { safePath } from "../../base/paths.ts";
import { databaseShell } from "../../database/database-shell.ts";
import type { SandboxDatabases } from "../../database/open-connection.ts";
import type { Controller } from "../../facade/controller.ts";
import type { ContainerRuntime } from "./container-runtime.ts";

/** How the databases of a thread's sandbox are reached. Null for a thread without one. It starts nothing. */
export async function sandboxDatabases(
  { threads }: Pick<Controller, "threads">,
  { docker, sandboxes }: Pick<ContainerRuntime, "docker" | "sandboxes">,
  threadId: string,
): Promise<SandboxDatabases | null> {
  const context = await sandboxes.databaseContext(threads.get(threadId).id);
  if (!context) return null;
  const { live, root, services, target } = context;
  return {
    services,
    live,
    shell: target && databaseShell((...command) => sandboxes.using(threadId, () => docker.run(...command)), target),
    // Paths are resolved against the root from the sandbox's context.
    checkFile: (path) => safePath(root, path),
  };
}
