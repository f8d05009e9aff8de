import { onTestFinished } from "vitest";
import type { ControllerOptions } from "../../src/controller/facade/controller.ts";
import { Controller } from "../../src/controller/facade/controller.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** The controller's state side inside the running test, over an empty data directory. */
export async function temporaryController(options: ControllerOptions = {}): Promise<Controller> {
  const controller = await Controller.open(await temporaryFolder(), options);
  onTestFinished(async () => void (await controller.close()));
  return controller;
}
