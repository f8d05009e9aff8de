import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** Keeps Chromium from offering to remember the keys that a person types into the window. It must not run meanwhile. */
export function keepNoSecrets(profile: string): void {
  const path = join(profile, "Default", "Preferences");
  const preferences = readPreferences(path);
  if (preferences["credentials_enable_service"] === false) return;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(path, JSON.stringify({ ...preferences, credentials_enable_service: false }), { mode: 0o600 });
}

/** None in a new profile, or in one whose file is damaged: there Chromium would begin anew, too. */
function readPreferences(path: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(path, "utf8")) as Record<string, unknown>;
  } catch {
    return {};
  }
}
