/*
 * Runs a controller on its parent's channel with the first argument.
 */
import { parentChannel } from "#platform/child.ts";
import { runController } from "../../src/controller/process/controller-process.ts";

void runController(parentChannel()!, process.argv[2]!);
