import { expect, test, vi } from "vitest";
import { parseAppsYaml } from "../definition/parse-apps-yaml.ts";
import { environmentPlan } from "../definition/plan/environment-plan.ts";
import type { EngineDependencies, RunnerFiles, RunnerFilesWritten, SandboxWorkspace } from "./dependencies.ts";
import { engineContext } from "./engine-context.ts";
import { ShellEnv } from "./shell-env.ts";

const workspace: SandboxWorkspace = { id: "w", hostPath: "/w", status: "prepared", checkpoint: { files: {} } };
const target = { container: "c", endpoint: "unix:///docker.sock" };

function plan(apps: string) {
  return environmentPlan([{ dir: null, config: parseAppsYaml(`apps: {${apps}}`) }]);
}

function shellEnv(answer: (files: RunnerFiles) => Partial<RunnerFilesWritten> | Promise<never> = () => ({})) {
  const log = vi.fn<(line: string) => void>();
  const profile = vi.fn<NonNullable<EngineDependencies["containers"]["profile"]>>(async () => {});
  const write = vi.fn(async (_: typeof target, files: RunnerFiles) => ({
    kept: [],
    failed: [],
    ...(await answer(files)),
  }));
  let dirs: readonly string[] = [];
  const deps = {
    sandboxes: { exists: async (_: SandboxWorkspace, path: string) => path !== "missing" },
    containers: { shellEnv: write, profile },
    secrets: {
      dotenvDirs: {
        read: () => [...dirs],
        write: (_: string, next: readonly string[]) => {
          dirs = next;
        },
      },
    },
    log,
  };
  const saved = { env: { web: { KEY: "k" } }, notices: [] };
  const env = new ShellEnv({
    context: engineContext(deps as unknown as EngineDependencies),
    plans: { secretsForLaunch: async () => saved },
  });
  return {
    env,
    write: (apps: string) => env.writeShellEnv("s", workspace, target, plan(apps)),
    files: () => write.mock.lastCall![1],
    dirs: () => dirs,
    lines: () => log.mock.calls.map(([line]) => line),
    profile,
  };
}

test("a folder is remembered for as long as its dotenv file may hold saved secrets", async () => {
  let outcome: Partial<RunnerFilesWritten> | Error = new Error("gone");
  const { dirs, files, lines, write } = shellEnv(() => (outcome instanceof Error ? Promise.reject(outcome) : outcome));
  const web = "web: {dir_path: web}, off: {when: {exists: missing}}";
  expect(await write(web)).toBe(false);
  expect(dirs()).toEqual(["web"]);
  expect(files().scripts.map(({ path }) => path)).not.toContain("/run/tarn/runners/bin/off");

  outcome = { failed: ["web/.env"] };
  expect(await write("api: {}")).toBe("secrets-failed");
  expect(files().scrub).toEqual(["web"]);
  expect(dirs()).toEqual(["web"]);

  outcome = { scrubbed: ["web/.env"] };
  expect(await write("api: {}")).toBe("written");
  expect(dirs()).toEqual([]);

  outcome = { kept: ["web/.env"] };
  expect([await write(web), await write(web)]).toEqual(["written", "written"]);
  expect(dirs()).toEqual([]);
  expect(lines()).toEqual([
    "Could not write the apps' shell env into c (gone).",
    "Could not write the generated web/.env in c.",
    "Removed saved secrets from the generated web/.env of folders that are no longer an app's in c.",
    "Kept the project's own web/.env in c; the engine generates only files that are not there or that it wrote.",
  ]);
});

test("what was written before a container started anew does not count", async () => {
  let restart = () => {};
  const { env, write } = shellEnv(() => {
    restart();
    return {};
  });
  await write("web: {}");
  expect(env.wasWritten("c")).toBe(true);
  await env.writeProfile({ ...target, action: "started", generation: 1 });
  expect(env.wasWritten("c")).toBe(false);
  restart = () => env.forget("c");
  await write("web: {}");
  expect(env.wasWritten("c")).toBe(false);
});

test("the profile is written once for each container, and again for new addresses", async () => {
  const { env, lines, profile } = shellEnv();
  const found = { ...target, action: "found" as const };
  const DOMAIN = { DOMAIN: "shop.localhost" };
  await env.profileDomain(target, undefined);
  expect(profile).not.toHaveBeenCalled();
  profile.mockRejectedValueOnce(new Error("busy"));
  for (const generation of [1, 1, 1, 2]) {
    await env.writeProfile({ ...found, generation });
    await env.profileDomain(target, DOMAIN);
  }
  await env.profileDomain(target, {});
  expect(profile.mock.calls.map(([, domain]) => domain)).toEqual([
    undefined,
    DOMAIN,
    undefined,
    DOMAIN,
    undefined,
    DOMAIN,
    {},
  ]);
  expect(lines()).toEqual(["Could not write the sandbox profile in c (busy)."]);
});
