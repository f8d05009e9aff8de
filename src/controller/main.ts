/*
 * Starts the controller when the process has both a parent channel and a data directory as its
 * first argument; otherwise it does nothing. The remaining arguments may name a resources
 * directory, which decides where the engine program is taken from.
 */
import { resourcesDirFromArgv } from "#ipc/resources-argument.ts";
import { completeEnvironment } from "#lib/agent-engines/login-shell.ts";
import { takeWayOut } from "#lib/runtime/way-out.ts";
import { parentChannel } from "#platform/child.ts";
import { viewerDirOf } from "./artifacts/http/viewer-assets.ts";
import { removeLeftRestores } from "./backups/restore-backup.ts";
import { logToStandardError } from "./base/log.ts";
import { keepEngineProgram } from "./execution/kept-engine.ts";
import { defaultExecutionOptions } from "./execution/options.ts";
import { startExecution } from "./execution/start.ts";
import { runController } from "./process/controller-process.ts";
import { startersDirOf } from "./templates/starter-repositories.ts";

const channel = parentChannel();
const [dataDir, ...args] = process.argv.slice(2);

if (channel && dataDir) {
  // Not awaited, so the controller starts without waiting for the environment. Execution receives
  // the promise instead.
  const pathKnown = completeEnvironment(process.env).then(() => takeWayOut(process.env));
  const resourcesDir = resourcesDirFromArgv(args);
  const options = defaultExecutionOptions(import.meta.filename, process.env, resourcesDir);
  // A function, so the engine program is dealt with only when execution starts.
  const engineDir = () =>
    resourcesDir === null ? options.engineDir : keepEngineProgram(options.engineDir, dataDir, logToStandardError);
  const started = runController(channel, dataDir, {
    startersDir: startersDirOf(import.meta.filename),
    artifactViewerDir: viewerDirOf(import.meta.filename),
    // Later entries win: the host's values replace the defaults, and pathKnown and engineDir
    // replace both.
    startExecution: (controller, host) =>
      startExecution(controller, { ...options, ...host, pathKnown, engineDir: engineDir() }),
  });
  started
    .then(() => removeLeftRestores(dataDir))
    .catch((error) => logToStandardError("Could not remove what a cut-off restore left.", error));
}
