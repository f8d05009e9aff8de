import { z } from "zod";
import { ControllerChannel } from "#lib/agent-engines/engine/controller-channel.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";

/** An update restarts the application while its agents go on. */
const MAX_AWAY_MS = 30_000;
const TRY_AGAIN_MS = 500;
const CUT_OFF = "Tarnwick ended before it answered. It may have done this already: look before you try again.";

const answerSchema = z.record(z.string(), z.unknown());
export type Answer = z.infer<typeof answerSchema>;
export type Question = { signal: AbortSignal; timeoutMs?: number | null };

/** The application behind the tools that the programs of this folder offer to a run. */
export class Application {
  readonly #channel: ControllerChannel;

  constructor(environment: { runId: string; serverUrl: string; token: string }) {
    this.#channel = new ControllerChannel(environment);
  }

  /** Asks one of the routes that tools use. Throws the application's sentence when it refuses. */
  async ask(route: string, fields: Readonly<Record<string, unknown>>, question: Question): Promise<Answer> {
    const [method, path] = route.split(" ") as ["GET" | "POST", `/api/thread-mcp/${string}`];
    const query = Object.entries(fields).map(([name, value]) => [name, String(value)]);
    return this.#patiently(question.signal, () =>
      method === "GET"
        ? this.#channel.getFromThread(path, Object.fromEntries(query), answerSchema, question)
        : this.#channel.postToThread(path, fields, answerSchema, question),
    );
  }

  /** Sends again what reached nobody. */
  async #patiently<Result>(signal: AbortSignal, send: () => Promise<Result>): Promise<Result> {
    const late = timeLimit(MAX_AWAY_MS);
    for (;;) {
      try {
        return await send();
      } catch (error) {
        const { code } = error as NodeJS.ErrnoException;
        if (code === "ECONNRESET") throw new Error(CUT_OFF);
        if (code !== "ECONNREFUSED" && code !== "ENOENT") throw error;
        if (late.aborted || signal.aborted) throw new Error("Tarnwick does not answer now. Go on without this tool.");
        await sleep(TRY_AGAIN_MS, signal);
      }
    }
  }
}
