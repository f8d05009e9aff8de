/*
 * Checks what a unit is to be launched with, then turns it into the arguments of the launch script
 * and the shell text that sets its environments. The checks throw an `AppRunnerError` with a
 * message for the person. `launchArguments` and `envHandoff` check nothing themselves, so
 * `checkLaunch` has to run before them.
 */
import { APP_NAME, isRepoSetupUnit, REPO_DIR, repoSetupUnit } from "#shared/sandbox/unit-names.ts";
import { appWorkdir, repoKey } from "../../../definition/plan/workspace-places.ts";
import type { LaunchUnit } from "./app-records.ts";
import { AppRunnerError } from "./app-records.ts";
import { APP_SUPERVISOR_SCRIPT } from "./scripts.ts";
import { setupKey } from "./setup-key.ts";
import { instrumentCommands } from "./setup-log.ts";

const BAD_REPO_DIR = "That repository folder is not one the sandbox can run setup in.";

/** Names become folders of the container. */
export function checkNames(names: readonly string[]): void {
  if (!names.every((name) => APP_NAME.test(name) || isRepoSetupUnit(name)))
    throw new AppRunnerError("That app name is not one the sandbox can run.");
}

/**
 * Null passes, since a unit need not belong to a repository's folder.
 */
export function checkRepoDir(dir: string | null): void {
  if (dir !== null && !REPO_DIR.test(dir)) throw new AppRunnerError(BAD_REPO_DIR);
}

export function checkLaunch({ name, siblings = [], repoDir, repoSetup, setup, startup }: LaunchUnit): void {
  checkNames([name, ...siblings]);
  if (startup.length + setup.length + repoSetup.length === 0)
    throw new AppRunnerError("This app has no startup command.");
  checkRepoDir(repoDir);
  // A repository's setup unit must bear the name that belongs to its `repoDir` and bring
  // repository setup commands alone. With one startup command beside them, or the name of another
  // folder, it is refused.
  const isRepoSetup = name === repoSetupUnit(repoDir) && repoSetup.length > 0 && setup.length + startup.length === 0;
  if (isRepoSetupUnit(name) && !isRepoSetup) throw new AppRunnerError(BAD_REPO_DIR);
}

/** What the launch script is called with. */
export function launchArguments(unit: LaunchUnit): string[] {
  const { name, workdir, repoDir, repoSetup, setup, port } = unit;
  // The script finds its values by position, so an absent one still takes a place, as "-" or as
  // empty text. The count tells where the siblings end: for "web" with siblings ["web", "api"] it
  // gets "1", "api". The startup commands can be any number and therefore come last.
  const siblings = (unit.siblings ?? []).filter((sibling) => sibling !== name);
  return [
    APP_SUPERVISOR_SCRIPT,
    name,
    workdir,
    setupKey("repo", repoSetup, appWorkdir(repoDir)),
    repoKey(repoDir),
    setupKey("app", setup, workdir),
    unit.batch ?? "-",
    port === null ? "-" : String(port),
    unit.resetDevArtifacts ? "1" : "0",
    String(siblings.length),
    ...siblings,
    repoSetup.length > 0 ? instrumentCommands(repoSetup) : "",
    setup.length > 0 ? instrumentCommands(setup) : "",
    ...unit.startup,
  ];
}

/** The unit's environments as two functions of the shell, so that each is set only where it belongs. */
export function envHandoff({ envScript, repoEnvScript = "" }: LaunchUnit): string {
  // The `:` does nothing, but a shell function may not have an empty body, which an empty script
  // would leave.
  return `_twk_repo_env() {\n:\n${repoEnvScript}\n}\n_twk_app_env() {\n:\n${envScript}\n}\n`;
}
