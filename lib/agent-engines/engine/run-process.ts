// The program of an engine process. It reads on standard input what one run is to do, leads it, and tells the
// controller on standard output what happens.
import { takeWayOut } from "#lib/runtime/way-out.ts";
import { setVariables } from "../account-environment.ts";
import { startAgent } from "./agents/start-agent.ts";
import { ToolServer } from "./agents/tool-server.ts";
import { engineLog } from "./engine-log.ts";
import { readInstructions } from "./payload-line.ts";

const environment = setVariables(process.env);
const wayKnown = takeWayOut(process.env);
const stopped = new AbortController();
process.on("SIGTERM", () => stopped.abort());

/** An engine that is still without instructions by then was started ahead, and has time to load everything. */
const AHEAD_MS = 200;

async function main(): Promise<void> {
  // What fails ahead fails again when it is needed, and is told then.
  const ahead = setTimeout(() => void loadAhead().catch(() => {}), AHEAD_MS);
  const { payload, workspaceSeen } = await readInstructions(process.stdin);
  clearTimeout(ahead);
  await wayKnown;
  const end = new AbortController();
  const started = payload ? await startAgent(payload, environment, end.signal) : {};
  // All that the start of an agent does without is loaded while the agent itself starts.
  const { leadRun } = await import("./lead-run.ts");
  await leadRun({ payload, environment, started, end, workspaceSeen, stopped: stopped.signal });
}

async function loadAhead(): Promise<void> {
  await import("./lead-run.ts");
  const { loadDrivers } = await import("./drivers.ts");
  await loadDrivers(environment);
  if (environment["TARN_RUN_FAMILY"] !== "api") await import("./workers/with-team.ts");
  // The first port that a process opens takes it a while.
  (await ToolServer.start())[Symbol.dispose]();
}

// Whatever a library left open is not to hold the process.
main().then(
  () => process.exit(),
  (error: unknown) => {
    engineLog("The run could not begin.", error);
    process.exit(1);
  },
);
