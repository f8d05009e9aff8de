import { resourcesDirFromArgv } from "#ipc/resources-argument.ts";
import { parentChannel } from "#platform/child.ts";
import { runController } from "./controller-process.ts";
import { defaultExecutionOptions } from "./execution/options.ts";
import { startExecution } from "./execution/start.ts";

const channel = parentChannel();
const [dataDir, ...args] = process.argv.slice(2);

if (channel && dataDir) {
  const options = defaultExecutionOptions(import.meta.filename, process.env, resourcesDirFromArgv(args));
  void runController(channel, dataDir, (controller, host) => startExecution(controller, { ...options, ...host }));
}
