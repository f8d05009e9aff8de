import { rm } from "node:fs/promises";
import { z } from "zod";
import type { SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import { safeEntryPath } from "../../base/paths.ts";
import type { Controller } from "../../facade/controller.ts";
import type { Settings } from "../../storage/settings.ts";
import { isGeneratedEnvFile } from "../../workspace/env-files/generated-env-file.ts";

const dirsSchema = z.array(z.string()).catch([]);
const dirsSetting = (workspaceId: string) => `sandbox-secret-dotenv:${workspaceId}`;

/** Keeps in which folders of each copy a generated dotenv file holds saved secrets, "." for the root. */
export function secretDirs(settings: Pick<Settings, "get" | "set">) {
  return {
    read: (workspaceId: string): string[] => dirsSchema.parse(settings.get(dirsSetting(workspaceId))),
    write(workspaceId: string, dirs: readonly string[]): void {
      const key = dirsSetting(workspaceId);
      if (dirs.length > 0 || settings.get(key) !== undefined) settings.set(key, dirs);
    },
  };
}

/** Whose saved secrets changed. */
export type SecretScope = { projectId: string; scope: SavedSecret["scope"]; threadId: string };

/**
 * Removes the generated dotenv files from copies whose sandbox does not run, since they still hold what was deleted or
 * replaced. The next start writes them anew.
 */
export async function removeSecretFiles(
  { database, settings }: Pick<Controller, "database" | "settings">,
  { projectId, scope, threadId }: SecretScope,
  isRunning: (workspaceId: string) => boolean,
): Promise<void> {
  const dirs = secretDirs(settings);
  const copies = database.sqlite
    .prepare("SELECT id, host_path AS root FROM workspaces WHERE project_id = ? AND (? OR thread_id = ?)")
    .all(projectId, scope === "project" ? 1 : 0, threadId) as { id: string; root: string }[];
  for (const { id, root } of copies) {
    const held = isRunning(id) ? [] : dirs.read(id);
    for (const dir of held) {
      const path = await safeEntryPath(root, dir === "." ? ".env" : `${dir}/.env`).catch(() => null);
      if (path !== null && isGeneratedEnvFile(path)) await rm(path, { force: true });
    }
    if (held.length > 0) dirs.write(id, []);
  }
}
