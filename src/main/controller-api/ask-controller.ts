import { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import type { WorkerClient } from "../controller-client/worker-client.ts";
import { requestOptions } from "./call-class.ts";

/** Runs one operation of the controller and reads its answer, most often with the answer's schema. */
export type AskController = <Value>(
  operation: ControllerOperation,
  input: object,
  answer: { parse(value: unknown): Value | Promise<Value> },
) => Promise<Value>;

export function askController(worker: Pick<WorkerClient, "request">): AskController {
  return async (operation, input, answer) => {
    const value = await worker.request(operation, givenFields(input), requestOptions(operation));
    try {
      return await answer.parse(value);
    } catch (error) {
      throw error instanceof z.ZodError ? unexpectedAnswer(operation, error) : error;
    }
  };
}

/** A field that is there without a value counts as absent, or a repeated request would not match its first one. */
export function givenFields<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
}

function unexpectedAnswer(operation: ControllerOperation, error: z.ZodError): Error {
  const problems = error.issues.map(({ path, message }) =>
    path.length > 0 ? `${path.join(".")}: ${message}` : message,
  );
  return new Error(`The local controller sent an unexpected reply to ${operation}. ${problems.join("; ")}`);
}
