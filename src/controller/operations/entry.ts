import { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import type { OperationName } from "#ipc/operations.ts";
import { operations as windowOperations } from "#ipc/operations.ts";
import type { Execution } from "../execution/execution.ts";
import type { Controller } from "../facade/controller.ts";

/** What an operation takes, and who answers it. */
export type OperationEntry = {
  input: z.ZodType;
  answer(controller: Controller, input: unknown, execution: Execution | null): unknown;
};

/** The entries of one theme, or of the whole table. */
export type OperationEntries = { readonly [Name in ControllerOperation]?: OperationEntry };

export const noInput = z.strictObject({});

/** An operation of the state side. The handler gets the checked input, with defaults filled in. */
export function entry<Input extends z.ZodType>(
  input: Input,
  answer: (controller: Controller, input: z.output<Input>, execution: Execution | null) => unknown,
): OperationEntry {
  return { input, answer: answer as OperationEntry["answer"] };
}

/** What a store answers by itself. A close waits for it, and refuses it once it has begun. */
export function storeEntry<Input extends z.ZodType>(
  input: Input,
  answer: (controller: Controller, input: z.output<Input>) => unknown,
): OperationEntry {
  return entry(input, (controller, checked) => controller.admit(() => answer(controller, checked)));
}

/** An operation of the run side, which fails in a controller that could not start it. */
export function executionEntry<Input extends z.ZodType>(
  input: Input,
  answer: (execution: Execution, input: z.output<Input>) => unknown,
): OperationEntry {
  return entry(input, (_controller, checked, execution) => {
    if (!execution) throw new RunsUnavailable();
    return answer(execution, checked);
  });
}

type Reply<Name extends OperationName> = z.input<(typeof windowOperations)[Name]["reply"]>;

/** What it gives is what the window's side will take, which refuses everything else as a whole. */
type Answer<Name extends OperationName> = (
  execution: Execution,
  request: z.output<(typeof windowOperations)[Name]["request"]>,
) => Reply<Name> | Promise<Reply<Name>>;

/** What takes a window's request as it is. */
export function forWindow<Name extends OperationName>(name: Name, answer: Answer<Name>): OperationEntry {
  return executionEntry(windowOperations[name].request as z.ZodType, answer as (...asked: unknown[]) => unknown);
}

/** The same for what nobody may begin once the run side closes. */
export function whileOpen<Name extends OperationName>(name: Name, answer: Answer<Name>): OperationEntry {
  return forWindow(name, (execution, request) => {
    execution.assertOpen();
    return answer(execution, request);
  });
}

class RunsUnavailable extends Error {
  constructor() {
    super("Running prompts is not available in this controller.");
  }
}
