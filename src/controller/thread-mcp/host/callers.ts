import { uuidSchema } from "#shared/ids.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import { HttpError } from "./http-error.ts";
import type { ThreadMcpRequest } from "./request.ts";
import type { ThreadMcpTokens } from "./tokens.ts";

/** The run that asks. It reaches its own thread and no other. */
export type Caller = { run: Run; threadId: string };

export type Credentials = { queryId?: string | null | undefined; token?: string | null | undefined };

/** Finds out which run asks. */
export class Callers {
  readonly #tokens: ThreadMcpTokens;
  readonly #runs: Pick<Runs, "find">;

  constructor({ tokens, runs }: { tokens: ThreadMcpTokens; runs: Pick<Runs, "find"> }) {
    this.#tokens = tokens;
    this.#runs = runs;
  }

  identify({ queryId, token }: Credentials): Caller {
    if (!queryId || !uuidSchema.safeParse(queryId).success) throw new HttpError(400, "invalid or missing queryId");
    const verdict = token ? this.#tokens.verify(token, queryId) : ({ ok: false, reason: "invalid" } as const);
    if (!verdict.ok) throw new HttpError(401, `${verdict.reason} bearer token`);
    const run = this.#runs.find(verdict.runId);
    if (run?.threadId !== verdict.threadId) throw new HttpError(404, "run thread not found");
    return { run, threadId: run.threadId };
  }
}

/** A page in a browser may reach this machine's ports, and says so with this header. Runs never send it. */
export function refuseBrowsers(request: ThreadMcpRequest): void {
  if (request.header("origin") !== undefined) throw new HttpError(403, "browser requests are not accepted");
}

export function bearerToken(authorization: string | undefined): string | undefined {
  return /^Bearer +(\S.*)$/i.exec(authorization?.trim() ?? "")?.[1];
}

export function assertRunning({ run }: Caller, refusal = "Run is inactive or current permission was revoked"): void {
  if (run.status !== "running") throw new HttpError(403, refusal);
}

/**
 * Lets only a run at work go on that the person lets change things. Others are offered no tool for it, but a program that
 * they start could call the route by itself.
 */
export function assertImplementing(caller: Caller, refusal: string): void {
  assertRunning(caller, refusal);
  const { mode } = caller.run;
  // Runs that an earlier version accepted have none.
  if (mode !== null && mode !== "implementing")
    throw new HttpError(403, "This run was started to answer or to plan, and may not do that. Leave it to the person.");
}

/** Lets only the thread's own agent at work go on. */
export function assertOwnTurn(caller: Caller, refusal: string): void {
  assertRunning(caller, refusal);
  if (!isMainRun(caller)) throw new HttpError(403, refusal);
}

/** A prompt's own run, not one that another run or a bot started. */
export function isMainRun({ run }: Caller): boolean {
  return !run.parentRunId && !run.botSlug;
}
