import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import { request } from "node:http";
import { fileURLToPath } from "node:url";
import { z } from "zod";
import { timeLimit } from "#shared/time-limit.ts";

const DEFAULT_TIMEOUT_MS = 60_000;

const refusalSchema = z.object({ message: z.string() });

/** The routes that the agent's tools use as well. */
type ToolPath = `/api/${"thread-mcp" | "mcp-relay"}/${string}`;

export type ControllerCall = {
  signal?: AbortSignal | undefined;
  /** How long the answer may take; null waits for ever. */
  timeoutMs?: number | null;
};

type Message = { method: "GET" | "POST"; path: string; headers?: Record<string, string>; body?: object | Buffer };

/** A picture or recording that a tool made. */
export type MediaFile = {
  kind: "screenshot" | "video";
  filename: string;
  type: string;
  /** Takes the place of a file of this name. */
  overwrite: boolean;
  bytes: Buffer;
};

/** A run's way to the controller that started it. The controller may be away for a while, and then calls fail. */
export class ControllerChannel {
  readonly #socketPath: string;
  readonly #token: string;
  readonly #runId: string;

  constructor({ serverUrl, token, runId }: { serverUrl: string; token: string; runId: string }) {
    this.#socketPath = fileURLToPath(serverUrl);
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
    const body = { queryId: this.#runId, token: this.#token, ...fields };
    return answer.parse(await this.#send({ method: "POST", path, body }, call));
  }

  async postToThread<Answer extends z.ZodType>(
    path: ToolPath,
    fields: object,
    answer: Answer,
    call: ControllerCall = {},
  ): Promise<z.infer<Answer>> {
    return answer.parse(await this.#send({ method: "POST", ...this.#toThread(path), body: fields }, call));
  }

  async getFromThread<Answer extends z.ZodType>(
    path: ToolPath,
    query: Readonly<Record<string, string>>,
    answer: Answer,
    call: ControllerCall = {},
  ): Promise<z.infer<Answer>> {
    return answer.parse(await this.#send({ method: "GET", ...this.#toThread(path, query) }, call));
  }

  /** Keeps a picture or recording with the thread, and gives its address. */
  async keepMedia({ kind, filename, type, overwrite, bytes }: MediaFile, call: ControllerCall = {}): Promise<string> {
    const headers = {
      "x-tarn-run": this.#runId,
      "x-tarn-token": this.#token,
      "x-tarn-kind": kind,
      "x-tarn-filename": filename,
      "x-tarn-overwrite": overwrite ? "1" : "0",
      "content-type": type,
    };
    const answer = await this.#send({ method: "POST", path: "/api/internal/run-artifact", headers, body: bytes }, call);
    return z.object({ url: z.string() }).parse(answer).url;
  }

  #toThread(path: ToolPath, query: Readonly<Record<string, string>> = {}) {
    const search = new URLSearchParams({ ...query, queryId: this.#runId });
    return { path: `${path}?${search}`, headers: { authorization: `Bearer ${this.#token}` } };
  }

  async #send(
    { method, path, headers, body }: Message,
    { signal, timeoutMs = DEFAULT_TIMEOUT_MS }: ControllerCall,
  ): Promise<unknown> {
    const signals = [signal, timeoutMs === null ? undefined : timeLimit(timeoutMs)];
    // Not `fetch`, which gives up an answer that takes more than five minutes.
    const sent = request({
      socketPath: this.#socketPath,
      path,
      method,
      agent: false,
      headers: { "content-type": "application/json", ...headers },
      signal: AbortSignal.any(signals.filter((given) => given !== undefined)),
    });
    const responds = once(sent, "response") as Promise<[IncomingMessage]>;
    sent.end(Buffer.isBuffer(body) ? body : body && JSON.stringify(body));
    const [response] = await responds;
    const result: unknown = JSON.parse(Buffer.concat(await response.toArray()).toString());
    if (response.statusCode === 200) return result;
    throw new Error(refusalSchema.safeParse(result).data?.message ?? `The controller answered ${response.statusCode}.`);
  }
}
