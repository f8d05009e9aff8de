/*
 * Opens a Controller over a fresh temporary folder and ties its closing to the test that is
 * running.
 */
import { onTestFinished } from "vitest";
import type { ControllerOptions } from "../../src/controller/facade/controller.ts";
import { Controller } from "../../src/controller/facade/controller.ts";
import { startersDirOf } from "../../src/controller/templates/starter-repositories.ts";
import { APPLICATION_CONTROLLER } from "./controller.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** The controller's state side inside the running test, over an empty data directory. */
export async function temporaryController(options: ControllerOptions = {}): Promise<Controller> {
  const controller = await Controller.open(await temporaryFolder(), {
    startersDir: startersDirOf(APPLICATION_CONTROLLER),
    ...options,
  });
  // Vitest runs these hooks in reverse order, so the controller closes before the hook that
  // temporaryFolder registered earlier removes its files.
  onTestFinished(async () => void (await controller.close()));
  return controller;
}
