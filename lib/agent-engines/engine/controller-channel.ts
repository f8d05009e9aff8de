import { z } from "zod";

const DEFAULT_TIMEOUT_MS = 60_000;

const refusalSchema = z.object({ message: z.string() });

export type ControllerCall = {
  signal?: AbortSignal | undefined;
  /** How long the answer may take; null waits for ever. */
  timeoutMs?: number | null;
};

/** A run's way to the controller that started it. The controller may be away for a while, and then calls fail. */
export class ControllerChannel {
  readonly #serverUrl: string;
  readonly #token: string;
  readonly #runId: string;

  constructor({ serverUrl, token, runId }: { serverUrl: string; token: string; runId: string }) {
    this.#serverUrl = serverUrl;
    this.#token = token;
    this.#runId = runId;
  }

  /** Posts to one of the engine's own routes. Throws the controller's sentence when it refuses. */
  async post<Answer extends z.ZodType>(
    path: `/api/internal/${string}`,
    fields: object,
    answer: Answer,
    call: ControllerCall = {},
  ): Promise<z.infer<Answer>> {
    const body = JSON.stringify({ queryId: this.#runId, token: this.#token, ...fields });
    return answer.parse(await this.#send(path, {}, body, call));
  }

  /** Posts to a route that the agent's thread tools use as well. */
  async postToThread<Answer extends z.ZodType>(
    path: `/api/thread-mcp/${string}`,
    fields: object,
    answer: Answer,
    call: ControllerCall = {},
  ): Promise<z.infer<Answer>> {
    const headers = { authorization: `Bearer ${this.#token}` };
    const target = `${path}?queryId=${encodeURIComponent(this.#runId)}`;
    return answer.parse(await this.#send(target, headers, JSON.stringify(fields), call));
  }

  async #send(
    path: string,
    headers: Record<string, string>,
    body: string,
    { signal, timeoutMs = DEFAULT_TIMEOUT_MS }: ControllerCall,
  ): Promise<unknown> {
    const signals = [signal, timeoutMs === null ? undefined : AbortSignal.timeout(timeoutMs)];
    const response = await fetch(`${this.#serverUrl}${path}`, {
      method: "POST",
      headers: { "content-type": "application/json", ...headers },
      body,
      redirect: "error",
      signal: AbortSignal.any(signals.filter((given) => given !== undefined)),
    });
    const result: unknown = await response.json();
    if (response.ok) return result;
    throw new Error(refusalSchema.safeParse(result).data?.message ?? `The controller answered ${response.status}.`);
  }
}
