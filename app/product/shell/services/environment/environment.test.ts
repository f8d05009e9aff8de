/*
 * Feeds hand-made environment statuses to the view functions and to the services behind the panes,
 * and checks the cards, log tabs and summary marks that come out. Ready statuses are put together
 * by `ready` from the `web`, `worker` and `database` samples, with single fields replaced by a
 * test. For the services a scripted bridge answers operations by name and records the requests, so
 * a test can check both the result and what was asked for.
 */
import { expect, test } from "vitest";
import { type EnvironmentStatus, type EnvironmentSummary, environmentStatusSchema } from "#ipc/environment.ts";
import { scriptedBridge } from "#test/scripted-bridge.ts";
import type { ReadyEnvironment } from "./environment-client.ts";
import { createEnvironmentToolService } from "./environment-service.ts";
import { environmentSummaryPills } from "./environment-summary-pills.ts";
import { environmentView } from "./environment-view.ts";
import { createLogsService } from "./logs-service.ts";
import { logsView } from "./logs-view.ts";
import { isLoopbackAddress } from "./loopback-address.ts";

const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

/**
 * The 65 seconds between `startedAt` and `readyAt` become the detail "Ready in: 1m 05s" on the
 * app's card.
 */
const web: ReadyEnvironment["apps"][number] = {
  name: "web",
  status: "up",
  exitCode: null,
  dir: "site",
  port: 3000,
  hmrPort: null,
  hostUrl: "http://127.0.0.1:41000",
  containerUrl: "http://localhost:3000",
  proxyHost: null,
  startedAt: "2026-01-01T00:00:00Z",
  readyAt: "2026-01-01T00:01:05Z",
  note: null,
  log: ["ready", "GET /"],
};
/**
 * It keeps the `dir` "site" of `web`, while the repositories in `ready` list it under "api". Its
 * card is expected in "api" with the directory "site", so the repository has to come from that
 * list and not from `dir`.
 */
const worker = {
  ...web,
  name: "worker",
  port: null,
  hostUrl: null,
  readyAt: null,
  exitCode: 0,
  status: "exited",
} as const;
const database: ReadyEnvironment["services"][number] = {
  name: "db",
  image: "postgres:17",
  kind: "container",
  status: "up",
  exitCode: null,
  port: null,
  host: null,
  startedAt: null,
  note: null,
};

function ready(changes: Partial<ReadyEnvironment> = {}): ReadyEnvironment {
  // Parsing makes a sample that no longer fits the schema fail here, before a test can pass on an
  // impossible status. A change replaces a whole field: passing `apps` drops both `web` and
  // `worker` unless they are given again.
  const status = environmentStatusSchema.parse({
    state: "ready",
    path: "/project/apps.yml",
    repositories: [
      { dir: "api", apps: ["worker"], services: ["db"] },
      { dir: "site", apps: ["web"], services: [] },
    ],
    workspaceContainer: "running",
    portsPending: false,
    apps: [web, worker],
    idle: [],
    services: [database],
    unsupported: [],
    runtime: "full",
    ...changes,
  });
  return status as ReadyEnvironment;
}

function readyView(changes?: Partial<ReadyEnvironment>) {
  const view = environmentView(ready(changes));
  // The throw narrows the type, so callers can read `notices` or `missingSecrets` without a check
  // of their own.
  if (!view.present) throw new Error("The view is empty.");
  return view;
}

const asleep = (reason: "idle" | "archived") => ({ asleep: { at: "2026-01-01T00:00:00Z", reason } });

test.each<[EnvironmentStatus, string, string]>([
  [
    { state: "none" },
    "no apps.yml",
    "No apps declared in apps.yml. Ask the agent to set up this project’s environment.",
  ],
  [{ state: "none", message: "Not committed." }, "no apps.yml", "Not committed."],
  [{ state: "not-prepared", message: "Soon." }, "no workspace yet", "Soon."],
  [{ state: "invalid", path: null, message: "Line 3." }, "invalid", "Line 3."],
])("without apps the panes say why: %o", (status, statusLabel, message) => {
  expect(environmentView(status)).toMatchObject({ present: false, statusLabel, empty: "message", message, cards: [] });
  expect(logsView(status)).toMatchObject({ targets: [], running: false, message });
});

test("each app, service and setup has its card", () => {
  const setup = { phase: "done", running: false, exitCode: 0 } as const;
  // The first name carries its repository after the `@`, the second has none and is filed under
  // ".", and the third is the app `web`, which belongs to "site". The exit code 2 has to win over
  // the phase "done" and show as "error".
  const { cards } = readyView({
    setupUnits: [
      { ...setup, name: ".repo-setup@api" },
      { ...setup, name: ".repo-setup", exitCode: 2 },
      { ...setup, name: "web", running: true, exitCode: null, phase: "setup" },
    ],
  });
  expect(cards.map(({ key, repo, statusLabel, processRunning }) => [key, repo, statusLabel, processRunning])).toEqual([
    ["app:web", "site", "up", true],
    ["app:worker", "api", "exited", false],
    ["svc:db", "api", "up", true],
    ["setup:.repo-setup@api", "api", "done", false],
    ["setup:.repo-setup", ".", "error", false],
    ["setup:web", "site", "running", true],
  ]);
  const details = cards.map((card) => card.details.map(({ label, value }) => `${label}: ${value}`));
  expect(details.slice(0, 3)).toEqual([
    ["URL: http://127.0.0.1:41000", "Port: 3000", "Directory: site", "Ready in: 1m 05s"],
    ["Port: not exposed", "Directory: site", "Exit code: 0"],
    ["Image: postgres:17"],
  ]);
});

// A row gives the changes, the label, whether the view offers `setupAction`, and a part of the
// expected notice. The fourth row differs from the second in having no apps or services, so there
// is nothing to start.
test.each<[Partial<ReadyEnvironment>, string, boolean, string | undefined]>([
  [{}, "running", false, undefined],
  [{ runtime: "workspace" }, "workspace only", true, undefined],
  [{ runtime: "full", apps: [{ ...web, status: "stopped" }] }, "running", true, undefined],
  [{ runtime: "workspace", apps: [], services: [] }, "workspace only", false, undefined],
  [{ workspaceContainer: "stopped" }, "stopped", true, "The sandbox is not running."],
  [{ workspaceContainer: "stopped", ...asleep("archived") }, "asleep", true, "its thread is archived"],
  [{ workspaceContainer: "stopped", ...asleep("idle") }, "asleep", true, "after a while without use"],
])("the sandbox as a whole: %o", (changes, statusLabel, canStart, notice) => {
  const view = readyView(changes);
  expect(view.statusLabel).toBe(statusLabel);
  // This looks for the key itself, so a `setupAction` set to undefined would count as offered.
  expect("setupAction" in view).toBe(canStart);
  expect(view.notices).toHaveLength(notice ? 2 : 1);
  if (notice) expect(view.notices[0]).toContain(notice);
});

test("a secret is missing without any value, and one that apps share is saved through any of them", () => {
  const secret = { app: null, name: "TOKEN", hint: null, projectValue: false, sandboxValue: false };
  // `receiver` is the app through which a secret is saved. In "api" the shared `KEY` goes to
  // "jobs", the first app listed. "." has no apps and "gone" is not among those of "api", so both
  // get null.
  const view = readyView({
    repositories: [
      { dir: ".", apps: [], services: [] },
      { dir: "api", apps: ["jobs", "web"], services: [] },
    ],
    secrets: [
      secret,
      { ...secret, repo: "api", app: "web" },
      { ...secret, repo: "api", name: "KEY", projectValue: true, sandboxValue: true },
      { ...secret, repo: "api", app: "gone", name: "KEY", projectValue: true, unused: true },
    ],
  });
  const told = [...view.missingSecrets, ...view.savedSecrets].map(({ label, receiver, saved }) => [
    label,
    receiver,
    ...saved,
  ]);
  expect(told).toEqual([
    ["TOKEN", null],
    ["api / web / TOKEN", "web"],
    ["api / KEY", "jobs", "thread", "project"],
    ["api / gone / KEY", null, "project"],
  ]);
});

test("logs stand in the order of the repositories, and a setup's log tells how it went", async () => {
  // Of the two end marks the last one counts, and its second number is the exit code: 127 here,
  // not 0.
  const log = ["@@TWK_SETUP_END 1 0 5", "again", "@@TWK_SETUP_END 9 127 5"];
  // The log of the "api" setup comes with the status only if lines are asked for. That setup is a
  // known unit and `web` is an app, so just `.repo-setup@site` has to be fetched through
  // `environment.logs`.
  const bridge = scriptedBridge({
    "environment.status": ({ logLines }) =>
      ready({
        setupLogs: [
          { name: ".repo-setup@api", repo: "api" },
          { name: ".repo-setup@site", repo: "site" },
          { name: "web", repo: "site" },
        ],
        setupUnits: [
          { name: ".repo-setup@api", phase: "done", running: false, exitCode: 127, ...(logLines && { log }) },
        ],
      }),
    "environment.logs": ({ name }) => ({ content: `${name}\n@@TWK_SETUP_END 1 0 5\n` }),
  });
  const { targets, running } = await createLogsService(bridge).read(threadId);
  expect(running).toBe(true);
  // "api" is listed before "site", and within a repository apps come before setups and setups
  // before services. The setup of `web` has no tab, because the target of the app carries it.
  expect(targets.map(({ key, label, statusLabel }) => [key, label, statusLabel])).toEqual([
    ["app:worker", "worker", "exited"],
    ["setup:.repo-setup@api", "repository setup", "failed (exit 127)"],
    ["svc:db", "db", "up"],
    ["app:web", "web", "up"],
    ["setup:.repo-setup@site", "repository setup", "succeeded"],
  ]);
  expect(targets[3]).toMatchObject({ content: "ready\nGET /", setup: { content: "" } });
});

test.each([
  ["", "not run"],
  ["npm ci\n", "incomplete"],
  ["npm ci\n@@TWK_SETUP_END 1700000000000 0 900\n", "succeeded"],
])("the outcome of the setup log %j is %s", (log, label) => {
  // `tool` is neither an app nor a setup unit, so its text can only come from the map.
  const { targets } = logsView(ready({ setupLogs: [{ name: "tool", repo: "." }] }), new Map([["tool", log]]));
  expect(targets.find(({ kind }) => kind === "setup")?.statusLabel).toBe(label);
});

test("the tail of an app is its output or its setup", async () => {
  // Answering with the requested kind lets the result reveal which log was asked for.
  const bridge = scriptedBridge({ "environment.logs": ({ kind }) => ({ content: kind }) });
  const service = createLogsService(bridge);
  expect(await service.tail(threadId, { kind: "app", name: "web" }, "setup")).toBe("setup");
  expect(await service.tail(threadId, { kind: "app", name: "web" }, "output")).toBe("app");
  expect(bridge.requests("environment.logs")[0]).toEqual({ threadId, name: "web", kind: "setup", lines: 500 });
});

test("apps can be controlled, and nothing else", async () => {
  // Taken from the front, one for each restart that reaches the bridge: the first succeeds, the
  // other two must surface as errors.
  const replies: EnvironmentStatus[] = [
    ready(),
    { state: "none" },
    { state: "unavailable", path: "", message: "Off." },
  ];
  const bridge = scriptedBridge({ "environment.restart": () => replies.shift()! });
  const environment = createEnvironmentToolService(bridge);
  const logs = createLogsService(bridge);
  const app = { kind: "app", name: "web" } as const;
  const service = { kind: "service", name: "db" } as const;
  await expect(environment.control(threadId, service, "stop")).rejects.toThrow("does not expose service or setup");
  await expect(logs.control(threadId, service, "stop")).rejects.toThrow("This log does not expose that control.");
  await expect(logs.control(threadId, app, "setup")).rejects.toThrow("This log does not expose that control.");
  // The refusals above have to come before the bridge is called, since a later check could not
  // undo what the call did.
  expect(bridge.calls).toEqual([]);

  await environment.control(threadId, app, "restart");
  await expect(environment.control(threadId, app, "restart")).rejects.toThrow("No apps declared in apps.yml.");
  await expect(logs.control(threadId, app, "restart")).rejects.toThrow("Off.");
  expect(bridge.requests("environment.restart")[0]).toEqual({ threadId, app: "web" });
});

test("the Environment pane reads the lines of one process and starts what there is", async () => {
  const bridge = scriptedBridge({
    "environment.status": () => ready(),
    "environment.activate": () => ({ state: "none" }),
  });
  const service = createEnvironmentToolService(bridge);
  expect(await service.logs(threadId, { kind: "app", name: "web" })).toEqual(["ready", "GET /"]);
  // The lines come along with the one status request, with no separate request for a log.
  expect(bridge.requests("environment.status")).toEqual([{ threadId, logLines: 100 }]);
  await expect(service.startEnvironment(threadId)).rejects.toThrow("This thread has no copy of the folder now.");
  await expect(service.openExternal("https://example.com")).rejects.toThrow("Only apps on this computer’s loopback");
});

test.each([
  ["http://127.0.0.1:41000", true],
  ["https://web.env-0123abcd.tarn.localhost:8443/a", true],
  ["http://[::1]:3000/", true],
  ["http://127.0.0.1@example.com/", false],
  ["http://localhost.example.com/", false],
  ["file://localhost/etc/passwd", false],
  ["web", false],
])("%s on the loopback address: %s", (address, expected) => {
  expect(isLoopbackAddress(address)).toBe(expected);
});

// A starting or workspace-only environment gets one mark for the whole, a full one gets a mark for
// each app. The last row keeps its two apps and still expects none, so a stopped container
// outweighs them.
test.each<[Partial<EnvironmentSummary>, string[]]>([
  [{ runtime: "starting" }, ["active Environment starting…"]],
  [{ runtime: "workspace" }, ["neutral Workspace ready"]],
  [{}, ["success web up", "danger worker error"]],
  [{ workspaceContainer: "stopped" }, []],
])("in a few marks, an environment is %o", (changes, pills) => {
  const summary: EnvironmentSummary = {
    workspaceContainer: "running",
    runtime: "full",
    asleep: false,
    apps: [
      { name: "web", status: "up" },
      { name: "worker", status: "error" },
    ],
    ...changes,
  };
  expect(environmentSummaryPills(summary).map(({ tone, label }) => `${tone} ${label}`)).toEqual(pills);
});
