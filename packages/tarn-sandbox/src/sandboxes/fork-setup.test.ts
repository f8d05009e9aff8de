/*
 * Drives ForkSetup through a container's first steps on an L2 image and checks whether the baked
 * setup is kept or cleared. The fork helper has the tier callback store a choice, then calls
 * forked, and hands back the two spies and the log for the tests to check. By default the choice,
 * digest and fingerprint agree, so a table row names just what it changes. One table covers setup
 * that runs again, the other setup that counts as done.
 */
import { expect, test, vi } from "vitest";
import { parseAppsYaml } from "../definition/parse-apps-yaml.ts";
import { environmentPlan } from "../definition/plan/environment-plan.ts";
import type { EngineDependencies, ForkChoice } from "./dependencies.ts";
import { engineContext } from "./engine-context.ts";
import { ForkSetup } from "./fork-setup.ts";
import type { ShellEnv } from "./shell-env.ts";

type Tiers = NonNullable<EngineDependencies["tiers"]>;

/**
 * Both strings equal what the fake envFingerprint and setupDigest answer, so the gate finds
 * nothing owed until a case overrides one side.
 */
const CHOICE: ForkChoice = { tier: "L2", image: "l2", setupDigest: "files", envFingerprint: "env" };
/**
 * The repository and both apps install with npm ci, while web alone also generates files. That
 * difference lets the second table expect web by itself or all three units.
 */
const PLAN = environmentPlan([
  {
    dir: null,
    config: parseAppsYaml("setup: npm ci\napps: {web: {setup: [npm ci, npm run generate]}, api: {setup: npm ci}}"),
  },
]);
const failing = () => Promise.reject(new Error("gone"));

/** Starts a workspace's container from an image in which the setup has run. */
async function fork({ generation = 1, choice = {}, tiers = {} }: Case) {
  const clearSetup = vi.fn(async () => {});
  const keepSetup = vi.fn(async () => {});
  const log: string[] = [];
  const deps = {
    sandboxes: { sandboxOfWorkspace: () => "thread", projectOf: () => "project" },
    tiers: {
      images: { forkTier: async () => ({ ...CHOICE, ...choice }), prepare: async () => true },
      clearSetup,
      keepSetup,
      hydrate: async () => {},
      envFingerprint: async () => "env",
      setupDigest: async () => "files",
      ...tiers,
    },
    log: (line: string) => log.push(line),
  } as unknown as EngineDependencies;
  const shellEnv = { writeProfile: async () => {} } as unknown as ShellEnv;
  const forks = new ForkSetup({ context: engineContext(deps), shellEnv });
  // The callback stores the choice that forked reads, so it has to run first.
  await forks.tierOption("copy", [], PLAN)?.tier({ endpoint: "unix:///docker", daemonId: "daemon", arch: "x86_64" });
  await forks.forked("copy", { container: "c", endpoint: "unix:///docker", generation, action: "created", tier: "L2" });
  return { clearSetup, keepSetup, log };
}

type Case = { generation?: number; choice?: Partial<ForkChoice>; tiers?: Partial<Tiers> };

// The first row breaks two rules at once, a stale config and generation 2, and so pins that the
// config reason is reported first.
test.each<[reason: string, Case]>([
  ["the L2 was baked for an older apps.yml", { generation: 2, choice: { stale: "config" } }],
  ["not the sandbox's first container", { generation: 2 }],
  ["the L2's setup outputs are not in the workspace", { tiers: { hydrate: failing } }],
  ["the L2 records no reusable setup", { choice: { setupDigest: null } }],
  ["the L2 records no env files fingerprint", { choice: { envFingerprint: null } }],
  ["the project's env files could not be read", { tiers: { envFingerprint: failing } }],
  ["the project's env files changed since the bake", { tiers: { envFingerprint: async () => "other" } }],
  ["the copy's setup files could not be read", { tiers: { setupDigest: async () => null } }],
  ["the copy's setup files changed since the bake", { tiers: { setupDigest: async () => "other" } }],
])("setup runs again: %s", async (reason, given) => {
  const { clearSetup, keepSetup, log } = await fork(given);
  // Only the last line is compared, since a failing hydrate logs a line of its own before the gate
  // does.
  expect(log.at(-1)).toBe(`Sandbox setup runs on the L2 fork: ${reason}.`);
  expect(clearSetup).toHaveBeenCalledOnce();
  expect(keepSetup).not.toHaveBeenCalled();
});

test.each<[string, Case, again: string[]]>([
  ["all, when nothing changed", {}, []],
  ["those that only install packages, when other source changed", { choice: { stale: "source" } }, ["web"]],
  [
    "none, when the packages run code of the project",
    { choice: { stale: "source" }, tiers: { runsCodeOnInstall: async () => true } },
    [".repo", "web", "api"],
  ],
])("setups count as done: %s", async (_, given, again) => {
  const { clearSetup, keepSetup, log } = await fork(given);
  expect(keepSetup).toHaveBeenCalledExactlyOnceWith(expect.anything(), again);
  expect(clearSetup).not.toHaveBeenCalled();
  expect(log).toEqual([expect.stringContaining("setup skipped")]);
});
