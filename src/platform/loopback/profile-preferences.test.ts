/*
 * Runs `keepNoSecrets` on real temporary profiles and reads the file back from disk, to show that
 * the setting ends up false while other readable preferences survive.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { keepNoSecrets } from "./profile-preferences.ts";

test.each([
  ["a new profile", null, {}],
  ["one in use, which keeps its own", '{"zoom":2,"credentials_enable_service":true}', { zoom: 2 }],
  ["one that is damaged", '{"zoom":', {}],
])("Chromium saves no passwords in %s", async (_case, before, kept) => {
  const profile = await temporaryFolder();
  const path = join(profile, "Default/Preferences");
  // With null not even the `Default` folder exists, so the call must create it.
  if (before) {
    await mkdir(join(profile, "Default"));
    await writeFile(path, before);
  }
  keepNoSecrets(profile);
  expect(JSON.parse(await readFile(path, "utf8"))).toEqual({ ...kept, credentials_enable_service: false });
});
