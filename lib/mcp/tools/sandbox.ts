/*
 * Defines the tools with which an agent looks at its thread's sandbox and changes it. Inspection
 * has a route of its own and can poll it until nothing is starting. The changes share one route:
 * one helper builds their tools and adds the command that tells the route what is meant. The
 * objects that check a tool's arguments are the ones that the route's union extends, so a field
 * added to one reaches both.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import type { Fields, ThreadTool } from "./tool.ts";

const SANDBOX_INSPECT_MAX_LOG_BYTES = 200_000;
const SANDBOX_INSPECT_DEFAULT_LOG_BYTES = 40_000;

/**
 * In seconds, as the agent gives it, while the pause between two asks is in milliseconds: 900 s
 * with pauses of 2,000 ms leave room for about 450 further asks.
 */
const LONGEST_WAIT_S = 900;
const POLL_MS = 2_000;

const name = z.string().trim().min(1);

export const sandboxInspectBodySchema = z.object({
  operation_id: z.string().min(1).max(200).optional().meta(NOT_TOLD),
  log_kind: z.enum(["setup", "startup", "other", "all"]).default("all").describe('"other" leaves the logs out.'),
  app: name.optional().describe("Only this app, service or set-up."),
  include_content: z.boolean().default(true).meta(NOT_TOLD),
  max_bytes: z
    .int()
    .min(1)
    .max(SANDBOX_INSPECT_MAX_LOG_BYTES)
    .default(SANDBOX_INSPECT_DEFAULT_LOG_BYTES)
    .describe("Of each log, from its end."),
});

const sandboxControlActionSchema = z.enum(["start", "stop", "restart"]);

const controlApp = z.object({
  app: name,
  action: sandboxControlActionSchema,
  reason: z
    .enum(["recovery", "changes"])
    .default("recovery")
    .describe('"changes" when a healthy app has to restart to take your changes up.'),
});
const controlService = z.object({
  container: name.describe("The service's name."),
  action: sandboxControlActionSchema,
});
const setupTarget = z.object({
  repo: name.optional(),
  app: name.optional(),
  include_repo: z.boolean().optional().describe("Run the set-up of the app's repository first."),
});
const nothing = z.object({});

/** What the one route for all changes of a sandbox takes. */
export const sandboxControlBodySchema = z.discriminatedUnion("command", [
  controlApp.extend({ command: z.literal("control_app") }),
  controlService.extend({ command: z.literal("control_service") }),
  nothing.extend({ command: z.literal("rerun_setup") }),
  setupTarget.extend({ command: z.literal("setup_target") }),
  nothing.extend({ command: z.literal("restart_sandbox") }),
  nothing.extend({ command: z.literal("rebuild_sandbox") }),
]);
type Command = z.infer<typeof sandboxControlBodySchema>["command"];

/**
 * `satisfies` checks the shape yet keeps each tool's own type, so `sandbox_inspect.call` can be
 * used without a test that it exists.
 */
export const sandboxTools = {
  sandbox_inspect: {
    description:
      "Shows this thread's sandbox: whether it runs, each app, service and set-up with its state and latest log, and what stands in the way. With `wait_seconds` it answers once nothing is starting any more.",
    input: sandboxInspectBodySchema.extend({ wait_seconds: z.int().min(0).max(LONGEST_WAIT_S).optional() }),
    route: "POST /api/thread-mcp/sandbox-inspect",
    changes: "nothing",
    waits: true,
    // `wait_seconds` is taken out of the arguments, so the route never gets it. The first ask
    // happens whatever the limit is; the loop repeats it while something starts, the time isn't up
    // and the caller hasn't aborted.
    async call({ wait_seconds: seconds = 0, ...args }, ask, signal) {
      const late = timeLimit(Number(seconds) * 1_000);
      let answer = await ask(args);
      while (isStarting(answer) && !late.aborted && !signal.aborted) {
        await sleep(POLL_MS, signal);
        answer = await ask(args);
      }
      // When the time runs out this is the last answer as it stands, which may still say that
      // things are starting.
      return answer;
    },
  },
  sandbox_control_app: control(
    "control_app",
    controlApp,
    "Starts, stops or restarts one app and waits until it has settled. A failed start comes with the end of the log: mend the cause before you start it again.",
  ),
  sandbox_control_service: control(
    "control_service",
    controlService,
    "Starts, stops or restarts one service, such as a database, and waits until it answers.",
  ),
  sandbox_rerun_setup: control(
    "rerun_setup",
    nothing,
    "Runs every set-up again in the background and restarts the apps. Use it after a change of the environment, then `sandbox_inspect`.",
  ),
  sandbox_setup_target: control("setup_target", setupTarget, "Runs the set-up of one repository or app, and waits."),
  sandbox_restart: control(
    "restart_sandbox",
    nothing,
    "Restarts the sandbox's container. It ends everything that runs there.",
  ),
  sandbox_rebuild: control(
    "rebuild_sandbox",
    nothing,
    "Makes the sandbox's container anew in the background: the workspace and the services' data stay, every set-up runs, the apps start. Only when the environment needs another container. Follow it with `sandbox_inspect`.",
  ),
} satisfies Record<string, ThreadTool>;

/**
 * A function declaration, because `sandboxTools` above calls it while the module loads; a `const`
 * arrow here would not be initialised yet.
 */
function control(command: Command, input: z.ZodObject, description: string): ThreadTool {
  const route = "POST /api/thread-mcp/sandbox-control";
  // `command` comes after the spread, so an argument of that name can't replace it: app "web" with
  // action "stop" goes out with command "control_app" added.
  return { description, input, route, changes: "outside", waits: true, call: (args, ask) => ask({ ...args, command }) };
}

function isStarting({ operation, sandbox }: Fields): boolean {
  // An active operation counts even when `sandbox` is null. Without one, a null sandbox or a
  // missing `appsStarting` means that nothing starts, and the wait ends.
  if ((operation as { state?: string } | null)?.state === "active") return true;
  return (sandbox as { appsStarting?: boolean } | null)?.appsStarting === true;
}
