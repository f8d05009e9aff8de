import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { UnavailableOperation } from "#ipc/envelope.ts";
import { checked } from "../base/checked.ts";
import type { Execution } from "../execution/execution.ts";
import type { Controller } from "../facade/controller.ts";
import { operations } from "./table.ts";

/** Checks the input of one operation and gives what its handler answers, or its error, unchanged. */
export async function run(
  controller: Controller,
  operation: ControllerOperation,
  input: unknown,
  execution: Execution | null,
): Promise<unknown> {
  const entry = operations[operation];
  if (!entry) throw new UnavailableOperation();
  return entry.answer(controller, checked(entry.input, input ?? {}), execution);
}
