import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { workspaceLanguageServerInstallRecipe } from "../../definition/language-servers.ts";
import type { EnvironmentPlan } from "../../definition/plan/environment-plan.ts";
import { repoKey } from "../../definition/plan/workspace-places.ts";
import { setupMarkOf } from "../bake/deps-facts.ts";

const OPTIONS = String.raw`(?: --(?:dir|prefix|cwd|gemfile)[ =][\w./-]+| -C [\w./-]+| --?[\w-]+(?:=[\w.:-]+)?)*`;
/** What these make follows from the lock files alone, and from what packages do while they are installed. */
const INSTALLS = new RegExp(
  `^(?:${[
    "cd [\\w./-]+",
    "corepack enable",
    `(?:npm|pnpm|yarn|bun|bundle)${OPTIONS} (?:install|i|ci)${OPTIONS}`,
    `yarn${OPTIONS}`,
    `pip3? install${OPTIONS} (?:-r|--requirement) [\\w./-]+`,
    "go mod download",
    "cargo fetch",
  ].join("|")})$`,
);
/** Sets up Git's hooks, which a sandbox has none of. */
const NO_CODE = /^(?:husky(?: install)?|simple-git-hooks|lefthook install)(?: \|\| true)?$/;
const INSTALL_SCRIPTS = ["preinstall", "install", "postinstall", "prepare"];

const packageSchema = z.object({ scripts: z.record(z.string(), z.unknown()).catch({}) }).catch({ scripts: {} });

/**
 * The marks of the setups that do more than install packages by a lock file: any file of the project may matter to them.
 */
export function buildingSetups(
  { apps, declared, repos, setupOnly }: Pick<EnvironmentPlan, "apps" | "declared" | "repos" | "setupOnly">,
  { isCodeRun }: { /** By installing them, too. */ isCodeRun: boolean },
): string[] {
  const servers = new Set(
    declared.flatMap(({ config }) =>
      config.languageServers.map((id) => workspaceLanguageServerInstallRecipe(id).command),
    ),
  );
  const installs = (command: string) =>
    servers.has(command) ||
    command
      .split(/&&|[;\n()]/)
      .map((part) => part.trim())
      .every((part) => part === "" || INSTALLS.test(part));
  return [
    ...repos.map(({ dir, setup }) => ({ mark: setupMarkOf(repoKey(dir)), setup })),
    ...[...apps, ...setupOnly].map(({ name, setup }) => ({ mark: name, setup })),
  ].flatMap(({ mark, setup }) => (setup.every((command) => !isCodeRun && installs(command)) ? [] : mark));
}

/** Whether installing the packages also runs code of the project itself, which may read any of its files. */
export async function runsCodeOnInstall(root: string, paths: readonly string[]): Promise<boolean> {
  for (const path of paths.filter((path) => /(?:^|\/)package\.json$/.test(path))) {
    const text = await readFile(join(root, path), "utf8").catch(() => "{}");
    let scripts: Record<string, unknown>;
    try {
      ({ scripts } = packageSchema.parse(JSON.parse(text)));
    } catch {
      return true;
    }
    const isOwn = (name: string) => Object.hasOwn(scripts, name) && !NO_CODE.test(String(scripts[name]));
    if (INSTALL_SCRIPTS.some(isOwn)) return true;
  }
  return false;
}
