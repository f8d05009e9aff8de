import type { ToolChange } from "#lib/mcp/tools/tool.ts";
import { mayChange } from "#lib/mcp/tools/tool.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import { HttpError } from "./http-error.ts";
import type { ThreadMcpRequest } from "./request.ts";
import type { ThreadMcpTokens } from "./tokens.ts";

/** The run that asks. It reaches its own thread and no other. */
export type Caller = { run: Run; threadId: string; may(change: ToolChange): boolean };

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
    return { run, threadId: run.threadId, may: (change) => mayChange(run, change) };
  }
}

/** Only what asks for a page in a browser sends this header. Runs never do. */
export function refuseBrowsers(request: ThreadMcpRequest): void {
  if (request.header("origin") !== undefined) throw new HttpError(403, "browser requests are not accepted");
}

export function bearerToken(authorization: string | undefined): string | undefined {
  return /^Bearer +(\S.*)$/i.exec(authorization?.trim() ?? "")?.[1];
}

export function assertRunning({ run }: Caller, refusal = "Run is inactive or current permission was revoked"): void {
  if (run.status !== "running") throw new HttpError(403, refusal);
}

/** Lets only a run go on whose mode allows such a change. */
export function assertMay(caller: Caller, change: ToolChange): void {
  if (!caller.may(change))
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
