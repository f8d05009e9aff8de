import { access, mkdir, symlink } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { SourceEnvironment } from "../account-environment.ts";
import { takeNewHome } from "./new-home.ts";

/**
 * Makes `<runtimeRoot>/codex-home`, which has the person's sign-in and nothing else of their Codex: no settings,
 * skills, sessions or tool servers. It begins with the files that were kept of an empty home, if any.
 */
export async function prepareIsolatedCodexHome(
  runtimeRoot: string,
  source: SourceEnvironment,
  { newHome }: { newHome?: string | undefined } = {},
): Promise<string> {
  const home = join(runtimeRoot, "codex-home");
  await mkdir(home, { recursive: true, mode: 0o700 });
  // A link, so that Codex renews the person's sign-in where it is kept.
  const signIn = join(source["CODEX_HOME"] || join(source["HOME"] || homedir(), ".codex"), "auth.json");
  if (await exists(signIn)) await symlink(signIn, join(home, "auth.json")).catch(unless("EEXIST"));
  if (newHome) await takeNewHome(home, newHome).catch(() => {}); // Codex makes them.
  return home;
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

function unless(expected: string): (error: NodeJS.ErrnoException) => void {
  return (error) => {
    if (error.code !== expected) throw error;
  };
}
