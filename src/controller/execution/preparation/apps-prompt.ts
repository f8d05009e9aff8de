/*
 * Writes what a run is told about the apps, services and secrets of its thread, as two texts. The
 * instructions hold what follows from the declarations and the run's tools; the state holds
 * statuses, addresses and ports still to be published, which may differ at each run.
 * `localAppsPrompt` picks between the full instructions and a short text for a project where
 * nothing is declared. The helpers return lines, or `false` for a line that does not apply, and
 * the function that joins them drops what is falsy. Whatever names a tool is meant to be chosen
 * through `has`, so a new line about a tool needs the same check.
 */
import type { EnvironmentApp, EnvironmentService } from "#ipc/environment.ts";
import type { AppsPrompt } from "#lib/agent-runs/payload/preparation.ts";
import {
  ENVIRONMENT_SETUP_SAFETY_LINE,
  isDevServerApp,
  PROMOTE_CHANGED_CONFIG_LINE,
} from "#lib/agent-runs/run-sections/environment-setup.ts";
import { rootAppUrls } from "#sandbox/definition/plan/preview-routes.ts";
import type { AppsReport } from "#sandbox/sandboxes/run-hooks.ts";

/** How many apps, services or secrets are listed. */
const LISTED = 20;
const HEADING = "Project apps (Tarn Local):";
const STATE_HEADING = "Tarnwick tells how the project's apps and services stand as this prompt begins:";

/**
 * Typed as a `Record` over the status, so a status added to the type does not compile until it has
 * words here. The words follow "- name: " and must read on from it, without a full stop.
 */
const APP_STATUS: Record<EnvironmentApp["status"], string> = {
  up: "running and answering",
  starting: "starting (not answering yet)",
  unhealthy: "running but not answering",
  error: "crashed",
  exited: "exited",
  stopped: "not running",
};
/**
 * Kept apart from the words for apps because the same status reads differently: `error` is
 * "crashed" for an app, but "failed to start" for a service.
 */
const SERVICE_STATUS: Record<EnvironmentService["status"], string> = {
  up: "running",
  starting: "starting (not serving yet)",
  unhealthy: "running but not serving",
  error: "failed to start",
  exited: "exited",
  stopped: "not running",
  "not-run": "not running",
};

const BY_HAND = "it would compete for the same port, and Tarnwick would not track it";
/**
 * The rule for a run that has no tool to control the app or service itself. `SandboxStart` is the
 * next best way; without that too, the run is told to report that it is blocked.
 */
function notByHand(kind: "app" | "service", has: Has): string {
  const needed = `When verification needs ${kind === "app" ? "an app" : "a service"} that is not running`;
  const way = has("SandboxStart") ? "call `SandboxStart`" : "say that it is blocked and why";
  return `- Do not start or restart a declared ${kind} by hand: ${BY_HAND}. ${needed}, ${way}.`;
}

type App = AppsReport["apps"][number];
type DeclaredSecrets = NonNullable<AppsReport["secrets"]>;

/** What the thread's apps files come to. */
export type AppsConfigStanding =
  | { state: "none" }
  | { state: "invalid"; message: string }
  /** `unsupported` names what of them is not run. */
  | { state: "declared"; unsupported?: readonly string[] };

type Has = (tool: string) => boolean;
type Abilities = {
  /** False for a run whose shell is not that of the container. */
  hasShell?: boolean;
};

/**
 * Tells a run of its thread's apps and of what its tools can do with them, and apart from that how they stand, since it
 * changes from run to run. Each is empty when there is nothing to tell.
 */
export function localAppsPrompt(
  report: AppsReport | null,
  tools: readonly string[],
  config: AppsConfigStanding | null,
  { hasShell = true }: Abilities = {},
): AppsPrompt {
  // Compares whole names, so the names here must be spelled exactly as in the run's list of tools.
  const has: Has = (tool) => tools.includes(tool);
  // An idle app or a service that is not run is enough to go on to the full instructions. Only a
  // report with all three lists empty counts as none.
  if (!report || report.apps.length + report.idle.length + report.services.length === 0) {
    // A config that is "declared" but comes without a report yields no text, and so does a missing
    // config. The result also narrows the type: `withoutApps` accepts no declared config.
    const isTold = config && config.state !== "declared" && has("environment_config_get");
    return { instructions: isTold ? withoutApps(config, has) : "", state: "" };
  }
  return { instructions: instructionsOf(report, has, config, hasShell), state: stateOf(report, has) };
}

function instructionsOf(report: AppsReport, has: Has, config: AppsConfigStanding | null, hasShell: boolean): string {
  const { path, apps, idle, shellEnv, secrets = [] } = report;
  // Idle apps count as declared, so `appsLines` runs for them too and can say that nothing has a
  // startup command.
  const declaresApps = apps.length + idle.length > 0;
  // Only a declared config can name unsupported parts. "services" is taken out of them below
  // because `servicesLines` names the services that are not run: ["services", "1password"] leaves
  // "1password", and ["services"] alone gives no line.
  const unsupported = config?.state === "declared" ? (config.unsupported ?? []) : [];
  const lines = [
    HEADING,
    ...(declaresApps ? appsLines(report, has, hasShell) : []),
    idle.length > 0 && `- Declared without a startup command (nothing to run): ${idle.join(", ")}.`,
    ...(shellEnv && declaresApps && hasShell ? shellEnvLines(report) : []),
    ...servicesLines(report, has),
    unsupported.some((feature) => feature !== "services") &&
      `- Tarn Local does not run these parts of ${path} yet: ${unsupported.filter((feature) => feature !== "services").join(", ")}. Commands that need them will fail; say so instead of inventing a workaround.`,
    ...secretsLines(secrets),
    has("environment_config_get") &&
      `- \`environment_config_get\` reads the configuration of all this, ${has("environment_config_save") ? "and `environment_config_save` changes it; then bring the sandbox in line with its tools" : "which only an implementing run can change"}. Apps files in the copy are code and configure nothing.`,
    has("environment_config_promote") && PROMOTE_CHANGED_CONFIG_LINE,
  ];
  // Drops both `false` and empty strings; otherwise the text would show "false" or blank lines.
  return lines.filter(Boolean).join("\n");
}

/**
 * Holds nothing of an app's status or address, only what is declared, so that the instructions
 * stay equal while apps start and stop. Keep such facts in `stateOf`.
 */
function appsLines(report: AppsReport, has: Has, hasShell: boolean): (string | false)[] {
  const { path, logsDir, apps } = report;
  // Reached when all declared apps are idle, since the caller asks for these lines only if there
  // is an app of either kind. The rules on logs, restarts and previews would have nothing to apply
  // to.
  if (apps.length === 0)
    return [`- ${path} declares apps, but none has a startup command, so nothing runs in this container.`];
  return [
    `- ${path} declares these apps. Tarnwick manages them; a stopped or crashed app stays down until it is requested again. How they stand is told with the person's message:`,
    ...apps.slice(0, LISTED).map(appLine),
    more(apps),
    has("sandbox_inspect") &&
      "- `sandbox_inspect` shows the state of each app and service and the end of its log. With `wait_seconds` it waits for what is starting; do not sleep in a shell.",
    hasShell &&
      `- Read the log before you guess why an app misbehaves or crashed: "${logsDir}/<app>/log" (the part before in "log.1"), outside /workspace.`,
    ...(has("sandbox_control_app")
      ? [
          '- `sandbox_control_app` brings back an app that is not running or, with reason "changes", restarts one after you changed its dependencies, configuration or startup. A dev server picks up code changes by itself. A run may do so only a few times for each app, so fix the cause before you try again.',
          `- Do not start a declared app by hand in a shell: ${BY_HAND}.`,
        ]
      : [notByHand("app", has)]),
    "- The person reaches an app from their computer only when it listens on 0.0.0.0 inside the container, not on 127.0.0.1.",
    apps.some(({ port }) => port !== null) && previewLine(has),
  ];
}

/**
 * An app with port 3000, no `dir` and the startup "npm run dev" becomes "web (workspace root, dev
 * server on port 3000)". Without a port it is a "background process", whatever `server` came to.
 * The indent of two spaces puts it below the line that introduces the apps.
 */
function appLine({ name, dir, port, hmrPort, startup }: App): string {
  const server = isDevServerApp({ hmrPort, startup }) ? "dev server" : "server";
  const served = port === null ? "background process" : `${server} on port ${port}${hmrPort ? " (live reload)" : ""}`;
  return `  - ${name} (${dir ?? "workspace root"}, ${served}).`;
}

/** How the apps and services stand as the run begins. */
function stateOf(report: AppsReport, has: Has): string {
  const { path, apps, portsPending, runtime, services } = report;
  // A service without a `kind` is not run by Tarn Local, so it has no standing to tell;
  // `servicesLines` names it in the instructions.
  const running = services.filter(({ kind }) => kind !== null);
  // With only idle apps there is no state at all, not even the heading or the line on starting on
  // demand.
  if (apps.length + running.length === 0) return "";
  // Keyed by the app's name, so names must be unique within a report. An app that `openApp` leaves
  // out has no entry, and its line then ends without a preview URL.
  const urls = new Map(rootAppUrls(apps.flatMap(openApp)).map(({ app, url }) => [app, url]));
  // The line that counts the remaining apps is indented for the instructions, so it is trimmed to
  // stand level with the others here. `more` gives `false` for a short list, which has no `trim`,
  // hence the empty string.
  const lines = [
    ...apps.slice(0, LISTED).map((app) => `- ${app.name}: ${standingOf(app, urls.get(app.name))}.`),
    (more(apps) || "").trim(),
    ...running.slice(0, LISTED).map(serviceState),
    runtime === "workspace" && `- ${onDemand(has)}`,
    portsPending &&
      (has("sandbox_rebuild")
        ? `- ${path} declares a port that this container does not publish yet, so that app has no preview URL and the person cannot open it. \`sandbox_rebuild\` makes a new container that publishes it (the workspace and the services' data stay; every setup runs and the apps launch). Otherwise it is published after this run ends.`
        : `- ${path} declares a port that this container does not publish yet. The person can reach that app after this run ends.`),
  ].filter(Boolean);
  return [STATE_HEADING, ...lines].join("\n");
}

/**
 * Returns a list of one or none, so that `flatMap` filters and converts in one go. An app that
 * crashed, exited or was stopped gets no preview URL even if the report still has one.
 */
const openApp = ({ name, hostUrl, status }: App) =>
  hostUrl && (status === "up" || status === "starting" || status === "unhealthy") ? [{ app: name, url: hostUrl }] : [];

/**
 * The two addresses follow different rules. An unhealthy app keeps its preview URL but loses the
 * address in the container: "running but not answering, preview URL …". One that is still starting
 * is told with both.
 */
function standingOf({ status, containerUrl }: App, previewUrl: string | undefined): string {
  const answers = containerUrl && (status === "up" || status === "starting");
  const where = answers ? ` at ${containerUrl} in this container` : "";
  return APP_STATUS[status] + where + (previewUrl ? `, preview URL ${previewUrl}` : "");
}

/**
 * Takes anything with a length. A list of 25 gives "and 5 more", while one of exactly 20 gives
 * `false`, as nothing was cut off.
 */
const more = ({ length }: { length: number }) => length > LISTED && `  - and ${length - LISTED} more.`;

/** For a sandbox that began with its code and tools alone. */
function onDemand(has: Has): string {
  // The order matters, as the first tool that the run has decides: `SandboxStart`, then the rerun
  // of the setup, then the start of a single app. A run with none of them is told to say that it
  // is blocked.
  const how = has("SandboxStart")
    ? "Call `SandboxStart` as soon as you expect browser verification, integration tests, migrations or commands that need a service: it returns at once. Before such a command, call it again with wait=true and go on only once all is ready."
    : has("sandbox_rerun_setup")
      ? "`sandbox_rerun_setup` starts them (services, setup, then every app), and `sandbox_control_app` starts one app with the services."
      : has("sandbox_control_app")
        ? '`sandbox_control_app` with action "start" starts an app with the services.'
        : "When verification needs them, say that it is blocked and why.";
  return `The services, setup and apps start on demand, also when the person opens the Preview. ${how} Skip it for docs, lint, typecheck and tests that need no service. Once started, they come back with the sandbox in later runs.`;
}

function previewLine(has: Has): string | false {
  // `BrowserCapture` stands for both browser tools that the line names. The sentence on apps that
  // start later is added only if the run can look up the address with `sandbox_inspect`.
  if (!has("BrowserCapture")) return false;
  const later = has("sandbox_inspect")
    ? " An app that starts later has its preview URL in `sandbox_inspect` (hostUrl)."
    : "";
  return `- To look at a running app with the browser tools (BrowserScreenshot, BrowserCapture), open it at its preview URL, the address that the person sees. That browser runs outside this container and cannot open localhost or an in-container address.${later}`;
}

function shellEnvLines({ testDatabases = [] }: AppsReport): string[] {
  // An empty string when there are no test databases. The `&&` in the templates below then yields
  // that string, which leaves no trace in the text, whereas a boolean would be written out as
  // "false".
  const databases = testDatabases.join(", ");
  return [
    "- A shell does not have the apps' variables, such as the addresses of services. Run an app's command from its folder, which also puts the programs of its packages on the path.",
    `- For the app's own tooling Tarnwick writes ".env", ".env.development.local" and ".env.test.local" there, anew on every run, unless the project has its own file of that name.${databases && ` In the test file ${databases} leads to a database "<name>_test", apart from development data, which has to be created first.`}`,
    `- "tarn-run <app> <command…>" runs a command in the app's folder with its exact environment, for a tool that reads no .env file${databases && ": not for tests, since its databases are those of development"}. "tarn-run" alone lists what it knows.`,
  ];
}

function servicesLines({ path, services }: AppsReport, has: Has): (string | false)[] {
  // The `kind` decides here, not the status: a service that has one but failed or was stopped is
  // still listed among those that run.
  const run = services.filter(({ kind }) => kind !== null);
  const notRun = services.filter(({ kind }) => kind === null).map(({ name, image }) => `${name} (${image})`);
  // Either part may be absent, so a project whose services are all of the kind that is not run
  // gets only the last line. Each part names what it lists with its image, as in "postgres
  // (postgres:17)".
  return [
    ...(run.length > 0
      ? [
          `- The services from ${path} run as their own containers, which Tarnwick starts before the apps. Here each listens on localhost at its image's port, and under its name. Their processes and files are not in this container, and their data survives its end.`,
          ...run.slice(0, LISTED).map(({ name, image }) => `  - ${name} (${image}).`),
          has("sandbox_control_service")
            ? `- \`sandbox_control_service\` starts, stops or restarts one service (its name as \`container\`). Do not start a declared service by hand in a shell: ${BY_HAND}.`
            : notByHand("service", has),
        ]
      : []),
    notRun.length > 0 &&
      `- Services declared in apps.yml that Tarn Local does not run: ${notRun.slice(0, LISTED).join(", ")}. Commands that need them will fail, so say so instead of inventing a workaround.`,
  ];
}

function serviceState({ name, status, host, note }: AppsReport["services"][number]): string {
  // A service that is starting or unhealthy keeps its address, since it is expected to serve
  // there. One with `error`, host "localhost:5672" and the note "No disk." becomes "queue: failed
  // to start. No disk.", without the address.
  const serves = host && !["stopped", "error", "exited"].includes(status);
  // The note explains trouble, so it is left out for a service that is up.
  const why = note && status !== "up" ? ` ${note}` : "";
  return `- ${name}: ${SERVICE_STATUS[status]}${serves ? ` on ${host}` : ""}.${why}`;
}

/**
 * Works with names and with two flags that tell whether a value is saved. The values themselves
 * are not read here, and must not get into the prompt.
 */
function secretsLines(secrets: DeclaredSecrets): (string | false)[] {
  if (secrets.length === 0) return [];
  return [
    "- The apps file declares these secrets, names only. Their values are saved encrypted and reach each app's processes, its runner and its generated .env file, never the repository's setup.",
    ...secrets.slice(0, LISTED).map(({ repo, app, name, projectValue, sandboxValue }) => {
      // A secret of the repository "api" that belongs to no single app reads "api: shared by the
      // apps"; one of the app "web" without a repository reads just "web".
      const owner = `${repo ? `${repo}: ` : ""}${app ?? "shared by the apps"}`;
      // The thread's value is looked at first, so a secret that is saved in both places is told as
      // saved for this thread.
      const saved = sandboxValue ? "saved for this thread" : projectValue ? "saved for the project" : "missing";
      return `  - ${name} (${owner}): ${saved}.`;
    }),
    more(secrets),
    "- Never print, read back or write a secret value into a file or the chat. An app gets a newly saved value when it is started or restarted.",
  ];
}

/** For a project whose apps files declare nothing that runs, or can't be used. */
function withoutApps(config: Exclude<AppsConfigStanding, { state: "declared" }>, has: Has): string {
  // The message loses its final full stop because the sentence brings its own. The last lines
  // depend on whether the run may save a config: if so, it is led to the guide and the safety
  // line, and if not, to `environment_config_get`, which the caller has made sure it has.
  const lines = [
    HEADING,
    config.state === "invalid"
      ? `- The project's apps file cannot be used, so no apps or services run and there is no preview URL: ${config.message.replace(/\.$/, "")}. Code, builds and unit tests still work.`
      : "- No apps or services are configured yet, so nothing runs and there is no preview URL. Code, builds and unit tests still work.",
    ...(has("environment_config_save")
      ? [
          '- When the person wants the app to run (run it, test it, see it, "set up the environment"), or the task needs that, set its environment up yourself and go on until it works: load the guide "environment-setup" first. An apps file that you write into the copy configures nothing.',
          ENVIRONMENT_SETUP_SAFETY_LINE,
        ]
      : [
          "- `environment_config_get` shows the environment's configuration and what is wrong with it. Changing it needs an implementing run.",
        ]),
  ];
  return lines.join("\n");
}
