/*
 * Checks that a source which cannot be read takes nothing away from a sandbox. `running` brings
 * one up whose dotenv values come from saved secrets, 1Password and a preset. An entry of
 * `OUTAGES` then breaks one source, and an entry of `STATES` plays what goes on meanwhile.
 * Services, units and dotenv values are compared with those from before, for every pair of outage
 * and state. Two more tests put the sandbox to sleep and wake it during or after an outage.
 */
import { expect, test } from "vitest";
import { scriptedSandbox, settled, THREAD } from "#test/scripted-sandbox.ts";
import { DockerUnavailable } from "../adapters/docker/docker-program.ts";
import type { PresetInput } from "../definition/plan/declared-repo.ts";
import type { EngineDependencies, LaunchSecrets } from "./dependencies.ts";
import { SandboxEngine } from "./engine.ts";

const COPY = { id: "copy", hostPath: "/copy" };
const RUN = { sandboxId: THREAD, workspace: COPY, container: "container", endpoint: "unix:///docker" };
/**
 * `base` needs the preset's secret and gives `web` its `DB` value, while `cache` is a plain image
 * that can start without any secret.
 */
const APPS = `
secrets_from: {source: 1password, item: shop, as: note}
services: {base: {preset: supabase, version: 1, bindings: [{app: web, access: server, env: {DB: database_url}}]}, cache: {image: redis}}
apps: {web: {port: 3000, startup: serve}}`;

/** A sandbox that runs, with values from everywhere in its app's dotenv file. */
async function running() {
  // The overrides look at these flags at each call, so a test can begin or end an outage long
  // after the start.
  const outage = { keychain: false, onePassword: false };
  const dotenv = new Map<string, string>();
  const overrides: Partial<EngineDependencies> = {
    presets: {
      secret: async (projectId): Promise<PresetInput> =>
        outage.keychain ? { refused: "The keychain is locked." } : { projectId, master: "0".repeat(64) },
    },
    secrets: {
      saved: {
        // A locked keychain is reported as a value, with an empty `env` and `unread` set, whereas
        // 1Password below throws. Both ways of failing have to leave the dotenv file as it is.
        forLaunch: async (): Promise<LaunchSecrets> =>
          outage.keychain
            ? { env: {}, notices: ["The keychain is locked."], unread: true }
            : { env: { web: { KEY: "saved" } }, notices: [] },
        status: () => [],
      },
      sources: {
        repoName: () => "shop",
        access: () => "token and vault",
        async resolve() {
          if (outage.onePassword) throw new Error("1Password did not answer in time.");
          return { ".": { repo: { BOUND: "bound" }, apps: { web: {} } } };
        },
      },
    },
  };
  const sandbox = scriptedSandbox(APPS, overrides);
  const { deps, engine, world } = sandbox;
  world.workspace = { ...world.workspace!, checkpoint: { files: {} } };
  // Keeps the dotenv file as a map. Earlier values are dropped only if the caller knows the whole
  // set; with `unknown` they stay and new ones are added. An outage that is mistaken for a removal
  // therefore shows up as a lost key.
  deps.containers.shellEnv = async (_, { dotenv: files, unknown }) => {
    if (!unknown) dotenv.clear();
    const lines = files.find(({ name }) => name === ".env")?.content.split("\n") ?? [];
    // A line such as `KEY=saved` becomes the entry `KEY` with the value `saved`.
    for (const line of lines.filter((text) => !text.startsWith("#")))
      dotenv.set(...(line.split("=") as [string, string]));
    return { kept: [], failed: [] };
  };
  await engine.start(THREAD);
  await settled();
  // One key from each source must have arrived, or the later comparisons would prove nothing about
  // that source.
  expect([...dotenv.keys()]).toEqual(expect.arrayContaining(["KEY", "BOUND", "DB"]));
  return { ...sandbox, dotenv, outage };
}
type Running = Awaited<ReturnType<typeof running>>;

const OUTAGES: Record<string, (sandbox: Running) => void> = {
  "the keychain refuses": ({ outage }) => (outage.keychain = true),
  "1Password does not answer": ({ outage }) => (outage.onePassword = true),
  "Docker is off": ({ world }) => (world.docker = new DockerUnavailable("Docker is not running.")),
  "the project's folder is away": ({ deps }) => {
    const message = "The project folder is unavailable.";
    // Any reason other than `missing` loads as `invalid`, which keeps an absent folder apart from
    // a project that declares nothing.
    deps.sandboxes.readConfig = async () => ({ ok: false, reason: "unreadable", path: null, message });
  },
  "the apps file is broken": ({ world }) => (world.apps = "apps: ["),
  "one of several apps files is broken": ({ deps }) => {
    const read = deps.sandboxes.readConfig;
    deps.sandboxes.readConfig = async (id) => {
      const whole = await read(id);
      if (!whole.ok) return whole;
      // The readable file now declares no apps or services, and the problem in `api` makes the
      // load partial. A plan like this would seem to drop `web` and its services, were it not
      // marked as unknown.
      const config = { ...whole.config, apps: [], services: [] };
      const problem = { ok: false as const, reason: "invalid" as const, path: "api/apps.yml", message: "Broken." };
      const repos = [{ dir: null, path: "apps.yml", config, source: "" }];
      return { ...whole, config, repos, problems: [{ ...problem, dir: "api" }] };
    };
  },
  "a branch without an apps file is checked out": ({ world }) => (world.apps = null),
};

const prompt = async (engine: SandboxEngine) => {
  // A rejection is ignored so that the remaining calls of a prompt are tried during the outage
  // too.
  await engine.ensureForRun(COPY).catch(() => {});
  await engine.toolsForRun(RUN);
  await engine.servicesForRun(RUN);
  await engine.forRun(RUN);
};

/** What goes on in each state. Whatever a sandbox that slept lost by that may come back, and nothing else. */
const STATES: Record<string, (sandbox: Running) => Promise<unknown>> = {
  idle: async ({ engine }) => {
    await engine.sandboxIdle(THREAD);
    await engine.refreshShellEnv(THREAD);
    await engine.requestStart(THREAD);
  },
  "a run at work": async ({ engine, world }) => {
    world.busy = true;
    await prompt(engine);
    await engine.requestStart(THREAD);
    world.busy = false;
    await engine.sandboxIdle(THREAD);
  },
  "just restarted": async ({ deps }) => {
    // A fresh engine over the same dependencies takes over from the one that started the sandbox.
    const next = new SandboxEngine(deps);
    next.resumeStarts();
    await settled();
    await prompt(next);
    await next.sandboxIdle(THREAD);
  },
};

for (const [outage, begin] of Object.entries(OUTAGES))
  test.each(Object.keys(STATES))(`when ${outage}, what runs goes on as it is: %s`, async (state) => {
    const sandbox = await running();
    const { dotenv, news, world } = sandbox;
    // Copies, because the world and the map are changed in place. The dotenv entries are sorted
    // since rewriting the file may reorder them.
    const before = [[...world.services], [...world.units.keys()], [...dotenv].sort()];
    news();
    begin(sandbox);
    await STATES[state]!(sandbox);
    await settled();
    // Finding the container changes nothing, so those lines do not count.
    expect(news().filter((what) => !what.startsWith("found container"))).toEqual([]);
    expect([[...world.services], [...world.units.keys()], [...dotenv].sort()]).toEqual(before);
  });

test.each(Object.keys(OUTAGES))("a sandbox that sleeps wakes in the same container though %s", async (outage) => {
  const sandbox = await running();
  const { dotenv, engine, news, world } = sandbox;
  await engine.sleepSandbox(THREAD, "idle");
  news();
  const before = [...dotenv].sort();
  OUTAGES[outage]!(sandbox);
  // Waking may be rejected during some outages. What matters is that the container is still of
  // generation 1 and that no value was lost.
  await engine.ensureForTerminal(COPY).catch(() => {});
  await settled();
  expect(world.entry!.receipt.generation).toBe(1);
  expect([...dotenv].sort()).toEqual(before);
});

test("a preset that could not wake with its sandbox starts once the keychain answers", async () => {
  const { engine, outage, world } = await running();
  await engine.sleepSandbox(THREAD, "idle");
  outage.keychain = true;
  await engine.requestStart(THREAD);
  await settled();
  // `cache` wakes without a secret, while `base` has to wait for the keychain.
  expect([...world.services]).toEqual(["cache"]);
  outage.keychain = false;
  expect(await engine.requestStart(THREAD)).toBe("starting");
  await settled();
  expect([...world.services]).toContain("base-db");
});
