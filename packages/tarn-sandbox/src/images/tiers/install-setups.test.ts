/*
 * Runs setup commands through a whole environment plan, and package.json texts through a file on
 * disk, to check which setups depend on more than lock files.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { parseAppsYaml } from "../../definition/parse-apps-yaml.ts";
import { environmentPlan } from "../../definition/plan/environment-plan.ts";
import { buildingSetups, runsCodeOnInstall } from "./install-setups.ts";

// Each part between && or ; has to match on its own. Nothing splits at ||, so "npm ci || make" is
// tested whole and fails.
test.each([
  ["npm ci", true],
  ["corepack enable && pnpm --dir api install --frozen-lockfile", true],
  ["(cd web && yarn) && (cd api && npm i)", true],
  ["cd web; bundle install --jobs=4\nyarn", true],
  ["pip install -r requirements.txt", true],
  ["pip install -e .", false],
  ["npm install left-pad", false],
  ["npm ci || make", false],
  ["npm run build", false],
  ["composer install", false],
])("%j does nothing but install packages by a lock file: %s", (setup, installs) => {
  const plan = environmentPlan([
    { dir: "api", config: { ...parseAppsYaml("language_servers: [go]"), setup: [setup] } },
  ]);
  expect(buildingSetups(plan, { isCodeRun: false })).toEqual(installs ? [] : [".repo@api"]);
});

// A lone brace can't be parsed and counts as running code, while an array parses and falls back to
// no scripts.
test.each([
  ['{"scripts": {"build": "vite build", "prepare": "husky || true"}}', false],
  ['{"scripts": {"postinstall": "prisma generate"}}', true],
  ["{", true],
  ["[]", false],
])("installing the packages of %s runs code of the project: %s", async (text, runs) => {
  const root = await temporaryFolder();
  await writeFile(join(root, "package.json"), text);
  // The missing package.json reads as an empty object, so only the first one decides.
  expect(await runsCodeOnInstall(root, ["a.ts", "package.json", "gone/package.json"])).toBe(runs);
});
