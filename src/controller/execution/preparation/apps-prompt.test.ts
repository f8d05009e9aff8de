/*
 * Checks word for word, or by telling phrases, what `localAppsPrompt` tells a run about its apps.
 * The tests share one fixture report and vary it by spreading it into new objects, so none changes
 * it for the next. What they vary besides is the list of tools, the standing of the config and
 * whether the run has a shell. Beyond the wording they hold two rules: the instructions do not
 * depend on how the apps stand, and no tool is named that the run lacks.
 */
import { expect, test } from "vitest";
import { GUIDES } from "#lib/agent-runs/guidance/registry.ts";
import { LOCAL_APP_TOOLS } from "#lib/mcp/thread-tools.ts";
import type { AppsReport } from "#sandbox/sandboxes/run-hooks.ts";
import { localAppsPrompt } from "./apps-prompt.ts";

/** What remains of them for a run that may change nothing. */
const READING = ["sandbox_inspect", "environment_config_get"];

type App = AppsReport["apps"][number];
/**
 * Builds an app that is up, and `given` overrides its fields since it is spread last. The address
 * for the host ends in "/start" on purpose: the state expected below shows the preview URL without
 * that path, so the test also covers the cut down to the root.
 */
const app = (name: string, given: Partial<App> = {}): App => ({
  name,
  dir: null,
  port: 3000,
  hmrPort: null,
  status: "up",
  startup: ["npm run dev"],
  containerUrl: "http://localhost:3000",
  hostUrl: `https://${name}--env-0a1b2c3d.shop.localhost:8443/start`,
  ...given,
});
/**
 * One service for each way of telling. "postgres" is up, so its address is told. "queue" has an
 * address too, but it failed, so its note is told instead. "mail" has no `kind`, which puts it
 * among the services that are not run and keeps it out of the state.
 */
const services: AppsReport["services"] = [
  { name: "postgres", image: "postgres:17", kind: "container", status: "up", host: "localhost:5432", note: null },
  { name: "queue", image: "rabbit:4", kind: "container", status: "error", host: "localhost:5672", note: "No disk." },
  { name: "mail", image: "mail:1", kind: null, status: "not-run", host: null, note: "It is not known." },
];
/**
 * The two secrets cover both ends of the choice: KEY has a value in both places and must read as
 * saved for the thread, while TOKEN has none and must read as missing. "docs" is idle, so it
 * appears in the instructions but has no line in the state.
 */
const report: AppsReport = {
  path: "tarn.apps.yml",
  logsDir: "/run/tarn/apps",
  apps: [
    app("web"),
    app("jobs", {
      dir: "server",
      port: null,
      status: "error",
      startup: ["node jobs"],
      containerUrl: null,
      hostUrl: null,
    }),
  ],
  idle: ["docs"],
  services,
  portsPending: false,
  launched: [],
  secrets: [
    { app: "web", name: "KEY", hint: null, projectValue: true, sandboxValue: true },
    { repo: "api", app: null, name: "TOKEN", hint: null, projectValue: false, sandboxValue: false },
  ],
};

test("a run without tools for its apps is told how they stand, and to leave them alone", () => {
  // With `BrowserCapture` as the only tool, the line on previews appears and each line that would
  // send the run to a sandbox tool falls back to "say that it is blocked". Of the unsupported
  // parts only "1password" may show up in the line on what is not run, because "services" is
  // filtered out there.
  const { instructions, state } = localAppsPrompt(report, ["BrowserCapture"], {
    state: "declared",
    unsupported: ["services", "1password"],
  });
  // The line breaks around the instructions match those that the template literal has after its
  // first backtick and before its last, so the text can stand unindented.
  expect(`\n${instructions}\n`).toBe(`
Project apps (Tarn Local):
- tarn.apps.yml declares these apps. Tarnwick manages them; a stopped or crashed app stays down until it is requested again. How they stand is told with the person's message:
  - web (workspace root, dev server on port 3000).
  - jobs (server, background process).
- Read the log before you guess why an app misbehaves or crashed: "/run/tarn/apps/<app>/log" (the part before in "log.1"), outside /workspace.
- Do not start or restart a declared app by hand: it would compete for the same port, and Tarnwick would not track it. When verification needs an app that is not running, say that it is blocked and why.
- The person reaches an app from their computer only when it listens on 0.0.0.0 inside the container, not on 127.0.0.1.
- To look at a running app with the browser tools (BrowserScreenshot, BrowserCapture), open it at its preview URL, the address that the person sees. That browser runs outside this container and cannot open localhost or an in-container address.
- Declared without a startup command (nothing to run): docs.
- The services from tarn.apps.yml run as their own containers, which Tarnwick starts before the apps. Here each listens on localhost at its image's port, and under its name. Their processes and files are not in this container, and their data survives its end.
  - postgres (postgres:17).
  - queue (rabbit:4).
- Do not start or restart a declared service by hand: it would compete for the same port, and Tarnwick would not track it. When verification needs a service that is not running, say that it is blocked and why.
- Services declared in apps.yml that Tarn Local does not run: mail (mail:1). Commands that need them will fail, so say so instead of inventing a workaround.
- Tarn Local does not run these parts of tarn.apps.yml yet: 1password. Commands that need them will fail; say so instead of inventing a workaround.
- The apps file declares these secrets, names only. Their values are saved encrypted and reach each app's processes, its runner and its generated .env file, never the repository's setup.
  - KEY (web): saved for this thread.
  - TOKEN (api: shared by the apps): missing.
- Never print, read back or write a secret value into a file or the chat. An app gets a newly saved value when it is started or restarted.
`);
  expect(`\n${state}\n`).toBe(`
Tarnwick tells how the project's apps and services stand as this prompt begins:
- web: running and answering at http://localhost:3000 in this container, preview URL https://web--env-0a1b2c3d.shop.localhost:8443.
- jobs: crashed.
- postgres: running on localhost:5432.
- queue: failed to start. No disk.
`);
});

test("a run is told of the shell that it has", () => {
  // `as const` keeps `shellEnv` at the literal type `true`; spread into a new object it would
  // otherwise widen to `boolean`.
  const withShell = { ...report, shellEnv: true as const, testDatabases: ["DATABASE_URL"] };
  const { instructions } = localAppsPrompt(withShell, READING, null);
  expect(instructions).toContain("A shell does not have the apps' variables");
  expect(instructions).toContain('In the test file DATABASE_URL leads to a database "<name>_test"');
  // Without the container's shell the lines on variables and .env files must go, and so must the
  // path of the logs, which the pattern catches by "/run/tarn". The line on `sandbox_inspect`
  // stays, since that tool needs no shell.
  const { instructions: elsewhere } = localAppsPrompt(withShell, READING, null, { hasShell: false });
  expect(elsewhere).not.toMatch(/tarn-run|\/run\/tarn|\.env\.test/);
  expect(elsewhere).toContain("`sandbox_inspect` shows");
});

test("what is told before all that was said stays the same when apps start, crash or get an address", () => {
  const tools = LOCAL_APP_TOOLS;
  const stopped = { status: "stopped", containerUrl: null, hostUrl: null } as const;
  // The same apps, but stopped and without addresses, in a sandbox whose `runtime` makes the state
  // add the line on starting on demand.
  const sleeping: AppsReport = {
    ...report,
    runtime: "workspace",
    apps: report.apps.map((given) => ({ ...given, ...stopped })),
  };
  const [one, other] = [report, sleeping].map((given) => localAppsPrompt(given, tools, null));
  // Any status, address or runtime that slipped into the instructions would make these two texts
  // differ.
  expect(one!.instructions).toBe(other!.instructions);
  expect(other!.state).toContain("- web: not running.\n");
  expect(other!.state).toContain("start on demand");
});

test("a run that may not change the environment learns what is wrong with it", () => {
  const config = { state: "invalid", message: "tarn.apps.yml: apps must be a mapping" } as const;
  expect(localAppsPrompt(null, READING, config).instructions.split("\n")).toEqual([
    "Project apps (Tarn Local):",
    "- The project's apps file cannot be used, so no apps or services run and there is no preview URL: tarn.apps.yml: apps must be a mapping. Code, builds and unit tests still work.",
    "- `environment_config_get` shows the environment's configuration and what is wrong with it. Changing it needs an implementing run.",
  ]);
  const nothing = { instructions: "", state: "" };
  // Without `environment_config_get` the run could not look at the faulty config, so it is told
  // nothing. The next line covers a config that is fine but has no report.
  expect(localAppsPrompt(null, [], config)).toEqual(nothing);
  expect(localAppsPrompt(null, READING, { state: "declared" })).toEqual(nothing);
});

test("a run is told only of tools that it has", () => {
  const known = [...LOCAL_APP_TOOLS, "SandboxStart", "BrowserCapture"];
  // Turns on the pending port, the shell's variables and the start on demand together, so that as
  // many conditional lines as possible are put to the test.
  const sleeping: AppsReport = { ...report, runtime: "workspace", portsPending: true, shellEnv: true };
  // Five lists of tools with three reports make fifteen prompts. The report without apps still has
  // services, so it takes the full path, while `null` takes the short one for a project without
  // apps.
  for (const tools of [known, [...LOCAL_APP_TOOLS], READING, ["sandbox_control_app"], []]) {
    for (const given of [sleeping, { ...sleeping, apps: [], idle: [] }, null]) {
      const { instructions, state } = localAppsPrompt(given, tools, { state: "none" });
      const prompt = `${instructions}\n${state}`.trim();
      expect(known.filter((tool) => prompt.includes(tool) && !tools.includes(tool))).toEqual([]);
      // Catches a condition that was written into the text as "false" or "undefined" rather than
      // dropped, and blank lines left by empty entries.
      expect(prompt).not.toMatch(/undefined|false|\n\n|\[\[|<!--/);
    }
  }
  // With 25 apps the list ends at app19, the twentieth, and the rest are counted as 5.
  const many = { ...report, apps: Array.from({ length: 25 }, (_, index) => app(`app${index}`)) };
  expect(localAppsPrompt(many, [], null).instructions).toMatch(/ {2}- app19 .*\n {2}- and 5 more\.\n/);
});

test("a run that may change the environment is led to the guide for it, whose tools it has", () => {
  const tools = [...LOCAL_APP_TOOLS, "load_guidance"];
  const { instructions } = localAppsPrompt(null, tools, { state: "none" });
  // The guide is looked up by the name that the prompt gives, so a renamed guide fails here too.
  const topic = /guide "([a-z-]+)"/.exec(instructions)![1]!;
  const named = new Set(GUIDES[topic]!.match(/(?<=`)(?:environment|sandbox)_[a-z_]+/g));
  // Without this the check after it would pass for a guide in which the pattern finds no tools, as
  // an empty set has nothing that is missing.
  expect(named.size).toBeGreaterThan(3);
  expect([...named].filter((tool) => !tools.includes(tool))).toEqual([]);
});
