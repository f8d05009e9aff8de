/*
 * Checks how `PreviewRoutes` keeps the hosts of a preview server in step with a workspace's apps.
 * `routes` builds it over a scripted server: `served` holds the current targets by key, `told` the
 * host lists that the sandbox was given, and `state` what a test may change in between. `read`
 * reconciles once and returns the addresses of the entries, which are rewritten in place to a
 * preview URL or left at the loopback address.
 */
import { expect, test } from "vitest";
import type { EnvironmentApp } from "#ipc/environment.ts";
import type { PlannedApp } from "../definition/plan/environment-plan.ts";
import type { EngineDependencies, PreviewTarget, SandboxWorkspace } from "./dependencies.ts";
import { engineContext } from "./engine-context.ts";
import { PreviewRoutes } from "./preview-routes.ts";

const ID = "3f2a9c1d-0000-4000-8000-000000000000";
/**
 * Built from the first eight characters of `ID`, `3f2a9c1d`, and the project's slug, `shop`. An
 * app with the prefix `admin` gets the same host with `admin--` in front.
 */
const ROOT = "env-3f2a9c1d.shop.localhost";
const WORKSPACE: SandboxWorkspace = { id: ID, hostPath: "/w", status: "prepared", checkpoint: null };
/**
 * Container port 3000, on which the planned apps listen, is published on host port 40000.
 * `LOOPBACK` is therefore an app's own address when it has no preview.
 */
const PORTS = [{ containerPort: 3000, hostPort: 40_000 }];
const LOOPBACK = "http://127.0.0.1:40000";

const planned = (name: string, routes: PlannedApp["routes"], whenExists: string | null = null) =>
  ({ name, port: 3000, hmrPort: null, routes, whenExists }) as PlannedApp;
const entry = (name: string, status: EnvironmentApp["status"]) =>
  ({ name, status, hostUrl: LOOPBACK, note: "Slow." }) as EnvironmentApp;

const WEB = planned("web", [{ kind: "path", path: "/" }]);
/**
 * The last argument is the path on which the app depends: setting `state.missing` to `admin` takes
 * the app away.
 */
const ADMIN = planned("admin", [{ kind: "prefix", prefix: "admin" }], "admin");

/** A workspace whose container runs, with a preview server that only notes what it is told. */
function routes({ notice = null as string | null } = {}) {
  const served = new Map<string, PreviewTarget>();
  const told: (readonly string[])[] = [];
  const log: string[] = [];
  const state = { missing: "", generation: 1, refuses: "", phase: "running" };
  const deps = {
    sandboxes: {
      sandboxOfWorkspace: () => "thread",
      projectOf: () => "project",
      exists: async (_workspace: unknown, path: string) => path !== state.missing,
    },
    containers: {
      workspace: {
        receipt: () => ({ phase: state.phase, receipt: { name: "c", daemonId: "d", ports: PORTS } }),
        location: async () => ({ endpoint: "unix:///d", daemonId: "d" }),
      },
    },
    previews: {
      server: {
        notice,
        port: 43_685,
        keys: (prefix: string) => [...served.keys()].filter((key) => key.startsWith(prefix)),
        async ensure(key: string, target: PreviewTarget) {
          // The keys used here end in `.localhost`, so the fallback `-` matches none of them and
          // nothing is refused until a test names a host.
          if (key.endsWith(state.refuses || "-")) throw new Error("No port.");
          served.set(key, target);
          return 43_685;
        },
        release: async (key: string) => void served.delete(key),
        close: async () => {},
      },
      projectSlug: () => "shop",
      sandbox: async (_target: unknown, hosts: readonly string[]) => void told.push(hosts),
    },
    log: (line: string) => log.push(line),
  } as unknown as EngineDependencies;
  const previewRoutes = new PreviewRoutes({
    context: engineContext(deps),
    // A read carries the generation in which it began. Raising `state.generation` makes the
    // earlier reads outdated.
    isCurrent: (id, generation) => id === ID && generation === state.generation,
  });
  const read = async (apps: PlannedApp[], entries: EnvironmentApp[], generation = 1) => {
    await previewRoutes.reconcileSite(WORKSPACE, { apps }, PORTS, entries, generation);
    return entries.map(({ hostUrl }) => hostUrl);
  };
  return { previewRoutes, read, served, told, log, state };
}

test("an app has a preview for as long as it lives", async () => {
  const { read, served, state, told } = routes();
  const urls = [`https://${ROOT}:43685`, `https://admin--${ROOT}:43685`];
  const both = [`${ID}:${ROOT}`, `${ID}:admin--${ROOT}`];
  // A key of another workspace, which has to survive each reconciling here because it does not
  // begin with this workspace's `ID`.
  served.set("other:host", {} as PreviewTarget);
  expect(await read([WEB, ADMIN], [entry("web", "starting"), entry("admin", "unhealthy")])).toEqual(urls);
  expect([...served.keys()]).toEqual(["other:host", ...both]);

  // An app that exited shows its own address again, but its host stays served.
  expect(await read([WEB, ADMIN], [entry("web", "up"), entry("admin", "exited")])).toEqual([urls[0], LOOPBACK]);
  expect([...served.keys()]).toEqual(["other:host", ...both]);

  await read([WEB, ADMIN], [entry("web", "up"), entry("admin", "up")]);
  // Once the path is gone, the app's host is released and the sandbox is told the shorter list.
  state.missing = "admin";
  expect(await read([WEB, ADMIN], [entry("web", "up")])).toEqual([urls[0]]);
  expect([...served.keys()]).toEqual(["other:host", both[0]]);
  expect(told.at(-1)).toEqual([ROOT]);
});

test("a host that is served stays so, and leads nowhere while its container sleeps", async () => {
  const { previewRoutes, read, served, state, told } = routes();
  const readStopped = () => read([WEB, ADMIN], [entry("web", "stopped"), entry("admin", "exited")]);
  // Apps that do not run get no host on their own account. The hosts below exist because
  // `previewOrigin` asked for them.
  await readStopped();
  expect(served.size).toBe(0);

  await previewRoutes.previewOrigin(WORKSPACE, { apps: [WEB, ADMIN] });
  expect(await readStopped()).toEqual([LOOPBACK, LOOPBACK]);
  expect(served.size).toBe(2);
  expect(told.at(-1)).toEqual([ROOT, `admin--${ROOT}`]);

  const ports = () => [...served.values()].flatMap(({ routes }) => routes.map(({ target }) => target.split(":")[1]));
  expect(ports()).toEqual(["40000", "40000"]);
  // The container is no longer running, so the hosts keep their keys while their targets turn to
  // port 0.
  state.phase = "created";
  await readStopped();
  expect(ports()).toEqual(["0", "0"]);
});

test("a read that began before a change changes nothing, and tells where the app is served", async () => {
  const { read, served, state } = routes();
  state.generation = 2;
  expect(await read([WEB], [entry("web", "up")])).toEqual([LOOPBACK]);
  expect(served.size).toBe(0);
  await read([WEB], [entry("web", "up")], 2);
  // This read is of generation 1 again. `web` is served since the read before and gets its preview
  // URL, but `admin` would need a new host and keeps its own address.
  expect(await read([ADMIN, WEB], [entry("web", "up"), entry("admin", "up")])).toEqual([
    `https://${ROOT}:43685`,
    LOOPBACK,
  ]);
  expect(served.size).toBe(1);
});

test("an app keeps its own address where its preview cannot be served or told", async () => {
  const { log, read, state } = routes({ notice: "Port 1 was unavailable." });
  // In a URL, `#` begins the fragment, so this path cannot be routed.
  const odd = planned("odd", [{ kind: "path", path: "/a#b" }]);
  state.refuses = `admin--${ROOT}`;
  const entries = [entry("web", "up"), entry("admin", "up"), entry("odd", "up")];
  const urls = [`https://${ROOT}:43685`, LOOPBACK, LOOPBACK];
  expect(await read([WEB, ADMIN, odd], entries)).toEqual(urls);
  // The server's notice is added only to the entry that got a preview.
  expect(entries.map(({ note }) => note)).toEqual(["Slow. Port 1 was unavailable.", "Slow.", "Slow."]);
  // Another read while `admin` is still refused adds no second line to the log.
  await read([WEB, ADMIN], [entry("admin", "up")]);
  expect(log).toEqual(["Could not bring a preview up to date: No port."]);
});

test("the preview's origin is there before its apps run", async () => {
  const { previewRoutes, served, told } = routes();
  expect(await previewRoutes.previewOrigin(WORKSPACE, { apps: [WEB, ADMIN] })).toBe(`https://${ROOT}:43685`);
  expect(served.size).toBe(2);
  expect(told).toEqual([[ROOT, `admin--${ROOT}`]]);
  // Without an app at the root host there is no origin to give.
  expect(await previewRoutes.previewOrigin(WORKSPACE, { apps: [ADMIN] })).toBeNull();
});

test("a preview does without a host that cannot be served, unless it is its root", async () => {
  const { log, previewRoutes, state } = routes();
  const origin = () => previewRoutes.previewOrigin(WORKSPACE, { apps: [WEB, ADMIN] });
  state.refuses = `admin--${ROOT}`;
  expect(await origin()).toBe(`https://${ROOT}:43685`);
  // Both keys end with `ROOT`, so both hosts are refused now. Failing at the root rejects the
  // call, and the log still holds just the line from the first one.
  state.refuses = ROOT;
  await expect(origin()).rejects.toThrow("No port.");
  expect(log).toEqual(["Could not bring a preview up to date: No port."]);
});
