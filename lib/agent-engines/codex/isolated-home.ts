import { access, mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { SourceEnvironment } from "../account-environment.ts";
import { parseFields, textOf } from "../loose-json.ts";
import { takeNewDatabases } from "./new-databases.ts";

const MODELS_CACHE_FILE = "models_cache.json";
const CODEX_MODELS_CACHE_SEED_MAX_AGE_MS = 240_000;
const sharedModelsCache = () => join(tmpdir(), "tarn-codex-models", MODELS_CACHE_FILE);

/**
 * Makes `<runtimeRoot>/codex-home`, which has the person's sign-in and nothing else of their Codex: no settings,
 * skills, sessions or tool servers.
 */
export async function prepareIsolatedCodexHome(
  runtimeRoot: string,
  source: SourceEnvironment,
  options: { modelsCachePath?: string; newDatabases?: string | undefined } = {},
): Promise<string> {
  const home = join(runtimeRoot, "codex-home");
  await mkdir(home, { recursive: true, mode: 0o700 });
  // A link, so that Codex renews the person's sign-in where it is kept.
  const signIn = join(source["CODEX_HOME"] || join(source["HOME"] || homedir(), ".codex"), "auth.json");
  if (await exists(signIn)) await symlink(signIn, join(home, "auth.json")).catch(unless("EEXIST"));
  // Without the cache Codex fetches the list of models itself.
  await seedCodexModelsCache(home, { cachePath: options.modelsCachePath }).catch(() => false);
  if (options.newDatabases) await takeNewDatabases(home, options.newDatabases).catch(() => {}); // Codex makes them.
  return home;
}

/** Copies the shared list of models into a Codex home, when it is fresh enough to save Codex the request. */
export async function seedCodexModelsCache(
  codexHome: string,
  options: { cachePath?: string | undefined; now?: number } = {},
): Promise<boolean> {
  const { cachePath = sharedModelsCache(), now = Date.now() } = options;
  const text = await readFile(cachePath, "utf8").catch(() => null);
  if (text === null) return false;
  const ageMs = now - fetchedAt(text);
  if (!(ageMs >= 0 && ageMs < CODEX_MODELS_CACHE_SEED_MAX_AGE_MS)) return false;
  await writeFile(join(codexHome, MODELS_CACHE_FILE), text, { mode: 0o600 });
  return true;
}

/** Not a number for a text that is no such cache. */
function fetchedAt(cache: string): number {
  const { fetched_at: at, models } = parseFields(cache) ?? {};
  return Array.isArray(models) ? Date.parse(textOf(at) ?? "") : Number.NaN;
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
