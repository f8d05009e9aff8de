import { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { isExecutionOperation } from "#ipc/controller-operations.ts";
import { UnavailableOperation } from "#ipc/envelope.ts";
import type { Controller } from "../controller.ts";
import type { Execution } from "../execution/execution.ts";
import { RunsUnavailable } from "./entry.ts";
import { operations } from "./table.ts";

/** Checks the input of one operation and gives what its handler answers, or its error, unchanged. */
export async function run(
  controller: Controller,
  operation: ControllerOperation,
  input: unknown,
  execution: Execution | null,
): Promise<unknown> {
  const entry = operations[operation];
  if (!entry) {
    throw isExecutionOperation(operation) && !execution ? new RunsUnavailable() : new UnavailableOperation();
  }
  return entry.answer(controller, entry.input.parse(input ?? {}, { error: brokenRule }), execution);
}

/** Names the field that broke a rule. Rules with a sentence of their own are not asked here. */
const brokenRule: z.core.$ZodErrorMap = (issue) => {
  const rule = z.config().localeError?.(issue);
  const text = typeof rule === "string" ? rule : rule?.message;
  return issue.path?.length ? `${issue.path.join(".")}: ${text}` : text;
};
