/*
 * Exercises the sandbox routes over a served thread whose sandbox is a stub. The builders make
 * complete apps, services and ready statuses from a few overrides, and withSandbox serves a thread
 * whose status reads return the given one. The tests then send requests as a run would, and check
 * access, the shaping of status and logs, the tools on offer, and how failures are reported.
 * Failed requests come back as a pair of HTTP status and message, successful ones as the parsed
 * answer.
 */
import { expect, test, vi } from "vitest";
import type { EnvironmentApp, EnvironmentService, EnvironmentStatus } from "#ipc/environment.ts";
import { LOCAL_APP_TOOLS } from "#lib/mcp/thread-tools.ts";
import { SandboxRefused } from "#sandbox/sandboxes/sandbox-refused.ts";
import { servedThread } from "#test/served-thread.ts";
import type { ReadyStatus, ThreadSandbox } from "./thread-sandbox.ts";

/**
 * The overrides are spread last, so they win over the defaults. The default hostUrl has a path on
 * purpose: the inspection has to reduce it to its origin, which could not be seen with a bare
 * origin.
 */
const app = (name: string, given: Partial<EnvironmentApp> = {}): EnvironmentApp => ({
  name,
  status: "up",
  exitCode: null,
  dir: null,
  port: 3000,
  hmrPort: null,
  note: null,
  hostUrl: `https://${name}--env-0a1b2c3d.shop.localhost:8443/start`,
  containerUrl: "http://localhost:3000",
  proxyHost: null,
  startedAt: null,
  readyAt: null,
  ...given,
});
/**
 * By default this is a running container with a host, the case in which the inspection shows
 * "running on localhost:5432" and includes logs. Tests set kind and host to null for a service
 * that is not run.
 */
const service = (name: string, given: Partial<EnvironmentService> = {}): EnvironmentService => ({
  name,
  image: `${name}:17`,
  kind: "container",
  status: "up",
  exitCode: null,
  port: 5432,
  host: "localhost:5432",
  startedAt: null,
  note: null,
  ...given,
});
/**
 * Leaves out runtime, setupUnits and warnings, so tests without overrides also cover the fallbacks
 * for absent fields.
 */
const ready = (given: Partial<ReadyStatus> = {}): ReadyStatus => ({
  state: "ready",
  path: "tarn.apps.yml",
  workspaceContainer: "running",
  portsPending: false,
  apps: [],
  idle: [],
  services: [],
  unsupported: [],
  ...given,
});

/** A run's thread whose sandbox answers with the status, and does only what is given. */
function withSandbox(status: EnvironmentStatus, does: Partial<ThreadSandbox> = {}) {
  // A mock rather than a plain function, so that a test can check which options the status was
  // read with.
  const reads = vi.fn(async (_threadId: string, _options?: object) => status);
  // The cast hides that most methods may be missing: a route that calls one neither listed here
  // nor given in "does" fails with a TypeError. Since "does" comes last, it can also replace the
  // status read.
  const sandbox = { status: reads, read: reads, rebuildStatus: () => null, ...does } as ThreadSandbox;
  return servedThread({ sandbox }).then((served) => ({ ...served, reads }));
}

const CONTROL = "Only an active run may control its thread’s apps.";
const CHANGE = "Only an active run may change its thread’s environment config.";
// The third column is what a run gets once it has ended: a string is the message of a 403, a pair
// is the exact status and message, and null means that the route still answers with some object.
test.each([
  ["POST", "/api/thread-mcp/sandbox-inspect", null],
  ["POST", "/api/thread-mcp/sandbox-control", CONTROL],
  ["GET", "/api/thread-mcp/environment-config", [412, expect.stringContaining("no workspace copy yet")]],
  ["POST", "/api/thread-mcp/environment-config-save", CHANGE],
  ["POST", "/api/thread-mcp/environment-config-promote", CHANGE],
  ["POST", "/api/thread-mcp/environment-config-discard", CHANGE],
  ["POST", "/api/thread-mcp/sandbox-secret-promote", "Only an active run may move a secret to the project."],
  ["POST", "/api/thread-mcp/preview-origins", "Only an active run may open its thread’s previews."],
  ["POST", "/api/internal/sandbox-status", null],
  ["POST", "/api/internal/sandbox-logs", null],
] as const)(
  "%s %s answers the thread's own runs, and changes nothing for one that has ended",
  async (method, path, ended) => {
    const { agentOf, controller, run, send, startRun, token } = await withSandbox(ready(), {
      requestStart: async () => "ready",
    });
    // A second run's token is valid in itself, which lets the test show that a token works only
    // for its own run.
    const other = await agentOf(startRun());
    // The run and the token can be set independently, so that each check can be made to fail on
    // its own. For a GET, "body" is false and spreading it adds nothing.
    const ask = (queryId: string, bearer: string, headers: Record<string, string> = {}) => {
      const body = method === "POST" && { body: JSON.stringify({ queryId, token: bearer }) };
      return send(path, { method, headers: { authorization: `Bearer ${bearer}`, ...headers }, ...body }, queryId);
    };
    // The Origin header is refused even when empty. Run id and token are wrong here as well, so
    // the 403 also shows that this check comes before theirs.
    expect(await ask("me", "", { origin: "" })).toEqual([403, "browser requests are not accepted"]);
    // Here the token is good and only the id is malformed, so the answer is 400 and not 401.
    expect(await ask("me", token)).toEqual([400, "invalid or missing queryId"]);
    expect(await ask(run.id, other.token)).toEqual([401, "invalid bearer token"]);
    // The run ends only now, after the checks that need it active; its token stays the same, so
    // the last answer depends on the run's state alone.
    controller.runs.transition(run.id, "done");
    expect(await ask(run.id, token)).toEqual(typeof ended === "string" ? [403, ended] : (ended ?? expect.any(Object)));
  },
);

test("a run sees what runs, why something does not, and as much of the logs as it asks for", async () => {
  // The lines starting with "===" mark where a phase begins. With the phase "startup", the first
  // two lines are expected as setup and the rest as startup output.
  const log = ["=== Tarnwick: setup for web ===", "npm ci", "=== Tarnwick: starting web ===", "listening", "GET /"];
  const { call, reads } = await withSandbox(
    ready({
      apps: [app("web", { log, phase: "startup" }), app("worker", { status: "error", exitCode: 1, hostUrl: null })],
      services: [
        service("postgres", { log: ["ready to accept"] }),
        service("mail", { kind: null, status: "not-run", note: "It needs a tool that is not there.", host: null }),
      ],
      setupUnits: [{ name: ".repo-setup@api", phase: "setup", running: true, exitCode: null, log: ["make"] }],
      portsPending: true,
    }),
  );
  // The limit of 9 makes each cut countable: "listening", a line break and "GET /" are 15
  // characters, of which "ing", the break and "GET /" are the last 9. "make" has 4 and stays
  // whole, and the worker without a log gets an empty startup entry.
  expect(await call("sandbox-inspect", { max_bytes: 9 })).toMatchObject({
    operation: null,
    sandbox: {
      running: true,
      appsStarting: true,
      apps: [{ app: "web", hostUrl: "https://web--env-0a1b2c3d.shop.localhost:8443" }, { hostUrl: null }],
    },
    inspection: {
      health: { web: "up", worker: "error" },
      setup: [{ name: "repo:api", status: "running" }],
      logs: [
        { name: "web", kind: "setup", content: "==\nnpm ci", lastLine: "npm ci" },
        { name: "web", kind: "startup", path: "/run/tarn/apps/web/log", content: "ing\nGET /", lastLine: "GET /" },
        { name: "worker", kind: "startup", content: "", lastLine: null },
        { name: "repo:api", kind: "setup", path: "/run/tarn/apps/.repo-setup@api/log", content: "make" },
      ],
      services: [
        { name: "postgres", status: "running on localhost:5432", logsTruncated: true, logs: "to accept" },
        { name: "mail", state: "not-run", health: null },
      ],
    },
    servicesNote: "Services Tarn Local does not run: mail (It needs a tool that is not there.)",
    portsNote: expect.stringContaining("`sandbox_rebuild`"),
  });
  const logs = async (question: object) => {
    const answer = (await call("sandbox-inspect", question)) as { inspection: { logs: { name: string }[] } };
    return answer.inspection.logs;
  };
  // The unit is found by its shown name although the status lists it as ".repo-setup@api"; the
  // logs of web and worker drop out.
  expect(await logs({ log_kind: "setup", app: "repo:api" })).toHaveLength(1);
  // Checks that the content key is absent, not merely empty. The next expectation confirms that no
  // log lines were requested from the sandbox either.
  expect(await logs({ include_content: false, log_kind: "startup", app: "web" })).toEqual([
    expect.not.objectContaining({ content: expect.anything() }),
  ]);
  expect(reads).toHaveBeenLastCalledWith(expect.any(String), {});
  // No app, service or setup unit is called "shop", so the note appears in an otherwise normal
  // answer rather than an error.
  expect(await call("sandbox-inspect", { app: "shop" })).toMatchObject({
    note: "apps.yml declares no startable app or service named shop.",
  });
  // A limit of zero is refused as invalid input, and the message names the field.
  expect(await call("sandbox-inspect", { max_bytes: 0 })).toEqual([400, expect.stringContaining("max_bytes")]);
});

test("a run is offered the tools of its sandbox where there are sandboxes", async () => {
  const toolsOf = async ({ run, service }: Awaited<ReturnType<typeof servedThread>>) =>
    (await service.grant(run.id))!.tools;
  // The tools with the prefix "thread_" are set aside, so the comparison covers the remaining
  // local app tools only.
  const tools = LOCAL_APP_TOOLS.filter((tool) => !tool.startsWith("thread_"));
  expect(await toolsOf(await withSandbox(ready()))).toEqual(expect.arrayContaining(tools));
  const without = await toolsOf(await servedThread());
  // Listing the tools that are still offered catches even a single one and names it on failure. A
  // negated arrayContaining would pass as soon as one tool was missing.
  expect(tools.filter((tool) => without.includes(tool))).toEqual([]);
});

test("an engine starts what its sandbox declares by asking how it stands", async () => {
  // The container is stopped and nothing in the status is starting, so whether this counts as
  // starting depends only on the answer to requestStart.
  const asleep = ready({
    workspaceContainer: "stopped",
    runtime: "workspace",
    apps: [app("web", { status: "stopped" })],
  });
  const crashed = app("web", { status: "error", exitCode: 1, note: "It ended.", log: ["no port"] });
  // The exit code 0 has to read as "done" and not as a failure. The literal type on phase is
  // needed because the array is declared apart from the status it goes into.
  const setupUnits = [{ name: ".repo-setup", phase: "done" as const, running: false, exitCode: 0 }];
  // The path selects between the status and the logs route, which take the same body of run id and
  // token.
  const ask = async (status: EnvironmentStatus, requested: "starting" | "none", path = "status") => {
    const { run, send, token } = await withSandbox(status, { requestStart: async () => requested });
    const body = JSON.stringify({ queryId: run.id, token });
    return send(`/api/internal/sandbox-${path}`, { method: "POST", body });
  };
  // The app is stopped, so it is absent from the list of apps that can be opened despite its
  // hostUrl, yet still appears under health as "exited".
  expect(await ask(asleep, "starting")).toMatchObject({
    sandbox: { status: "provisioning", running: false, runtimeState: "starting", health: { web: "exited" }, apps: [] },
  });
  // Same status as above, but no start was requested: this pair pins down that the request alone
  // makes the difference.
  expect(await ask(asleep, "none")).toMatchObject({ sandbox: { status: "suspended", runtimeState: "workspace_only" } });
  expect(await ask({ state: "not-prepared", message: "None yet." }, "none")).toEqual({ sandbox: null });
  expect(await ask({ state: "invalid", path: null, message: "Line 3." }, "none")).toMatchObject({
    sandbox: { status: "error", provisionError: "apps.yml cannot be used: Line 3." },
  });
  // Compares the whole text, and with it the order of sections and the blank lines between them.
  // The setup and the service have no log, so only their titles appear.
  expect(await ask(ready({ apps: [crashed], setupUnits, services: [service("postgres")] }), "none", "logs")).toEqual({
    text: "Sandbox: running.\n\n## web: CRASHED (exit 1) — It ended.\nno port\n\n## setup .repo-setup: done\n\n## service postgres: up",
  });
});

test("a run learns why its sandbox declines, and nothing of other failures", async () => {
  // Each call is given its own rejection below, so the two kinds of failure go through the same
  // command and differ only in the error thrown.
  const restartSandbox = vi.fn<ThreadSandbox["restartSandbox"]>();
  const { call, log } = await withSandbox(ready(), { restartSandbox });
  const restart = () => call("sandbox-control", { command: "restart_sandbox" });
  // A SandboxRefused carries a message meant for the run, which arrives unchanged with a 409.
  restartSandbox.mockRejectedValueOnce(new SandboxRefused("The folder is gone."));
  expect(await restart()).toEqual([409, "The folder is gone."]);
  // The path in this message must not reach the run, so the answer is a general one.
  restartSandbox.mockRejectedValueOnce(new Error("/secret/path"));
  expect(await restart()).toEqual([500, "The local thread service failed."]);
  // Counted after both failures: one entry in total means that the refusal was answered without
  // being logged.
  expect(log).toHaveLength(1);
  // Asking for the repository to be included does not replace naming a target; the request is
  // rejected with a 400 before any sandbox method is needed.
  expect(await call("sandbox-control", { command: "setup_target", include_repo: true })).toEqual([
    400,
    "repo or app is required",
  ]);
});
