import { z } from "zod";
import { AppRunnerError } from "#sandbox/adapters/docker/apps/app-records.ts";
import { ServiceContainerError } from "#sandbox/adapters/docker/services/service-records.ts";
import { Refusal } from "#shared/refusal.ts";

/** Ends a request with that status and sentence. */
export class HttpError extends Error {
  readonly status: number;
  /** Answered in place of the usual record. */
  readonly body: object;

  constructor(status: number, message: string, body?: object) {
    super(message);
    this.status = status;
    this.body = body ?? { statusCode: status, statusMessage: message, message };
  }
}

/** A request's body by its schema. One that was left out counts as an empty record. */
export function parseBody<Schema extends z.ZodType>(schema: Schema, body: unknown): z.infer<Schema> {
  const { data, error } = schema.safeParse(body ?? {});
  if (error) throw bodyError(error);
  return data;
}

/** Runs what checks a body itself. */
export async function withOwnBodyCheck<Result>(action: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await action();
  } catch (error) {
    throw error instanceof z.ZodError ? bodyError(error) : error;
  }
}

/** Runs what may decline in a sentence for the person, which an agent can do something with, too. */
export async function withRefusals<Result>(action: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await action();
  } catch (error) {
    const isSaid = [Refusal, AppRunnerError, ServiceContainerError].some((kind) => error instanceof kind);
    throw isSaid ? new HttpError(409, (error as Error).message) : error;
  }
}

function bodyError({ issues }: z.ZodError): HttpError {
  return new HttpError(400, threadMcpBodyError(issues));
}

/** Says what is wrong with a body, so that an agent can mend it. */
export function threadMcpBodyError(issues: readonly Pick<z.core.$ZodIssue, "path" | "message">[]): string {
  const problems = issues.map(({ path, message }) => `${path.join(".") || "(root)"}: ${message}`);
  return ["invalid request body", ...(problems.length > 0 ? [problems.join("; ")] : [])].join(" — ");
}
