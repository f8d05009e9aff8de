import { sandboxFile } from "../../../sandbox-file.ts";
import { shellVariables } from "../profile/shell-variables.ts";
import { GENERATED_MARK } from "./dotenv-files.ts";
import { containerSecretsFilePath } from "./layout.ts";
import type { RunnerApp } from "./runner-files.ts";

/** What the scripts that change generated files share. */
export const GENERATED_FILES = sandboxFile("adapters/docker/runner-files/generated-files.sh");
const APP_SECRETS = sandboxFile("adapters/docker/runner-files/app-secrets.sh");

/**
 * The command `tarn-app-secrets strip|apply <repository folder>`, with which the repository's setup runs without the
 * saved secrets of its apps. `hide|show <folder>` only keeps a generated file out of the way of a setup that makes one.
 */
export function appSecretsHelper(apps: readonly Pick<RunnerApp, "dir" | "repoDir" | "dotenv">[]): string {
  const folders = new Map(apps.flatMap((app) => (app.dotenv ? [[`${app.repoDir}\n${app.dir}`, app]] : [])));
  const table = Array.from(folders.values(), ({ repoDir, dir }) => [
    repoDir,
    `/workspace/${dir}`,
    containerSecretsFilePath(dir),
  ]);
  const variables = { mark: GENERATED_MARK, folders: table.flat() };
  return `#!/usr/bin/env bash\n${shellVariables(variables)}${GENERATED_FILES}${APP_SECRETS}`;
}
