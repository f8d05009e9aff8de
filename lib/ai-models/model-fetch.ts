import type { FetchFunction } from "@ai-sdk/provider-utils";
import type { Log } from "#lib/log.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import { redactKeyEcho } from "./redact-key.ts";

export const PROVIDER_HEADERS_TIMEOUT = "PROVIDER_HEADERS_TIMEOUT";
/** How long a provider may take to begin a streamed answer. */
export const MODEL_HEADERS_TIMEOUT_MS = 120_000;

/** A provider that took a request and said nothing. */
export class ProviderHeadersTimeout extends Error {
  readonly code = PROVIDER_HEADERS_TIMEOUT;

  constructor(ms: number) {
    super(`Model provider sent no response headers within ${Math.round(ms / 1_000)}s`);
  }
}

/** Gives a request up when its answer has not begun in time. The answer itself may take as long as it likes. */
export function withHeadersTimeout(
  inner: FetchFunction,
  { ms = MODEL_HEADERS_TIMEOUT_MS, log }: { ms?: number; log?: Log | undefined } = {},
): FetchFunction {
  return async (input, init) => {
    const late = new AbortController();
    const timeout = new ProviderHeadersTimeout(ms);
    const limit = new TimeLimit(ms, () => late.abort(timeout));
    const signal = init?.signal ? AbortSignal.any([init.signal, late.signal]) : late.signal;
    try {
      return await inner(input, { ...init, signal });
    } catch (error) {
      if (!late.signal.aborted || init?.signal?.aborted) throw error;
      log?.(timeout.message, { event: "model.headers_timeout" });
      throw timeout;
    } finally {
      limit.stop();
    }
  };
}

/** An answer that stopped in the middle, as when its connection was lost without a sign. */
export class ProviderSilence extends Error {
  constructor() {
    super("The model stopped in the middle of its answer.");
  }
}

/** Gives an answer up that says nothing for this long, and sooner after the machine slept: few connections last. */
export function withSilenceLimit(inner: FetchFunction, ms: number, afterWakingMs = ms): FetchFunction {
  return async (input, init) => {
    const response = await inner(input, init);
    if (!response.body) return response;
    let silence: TimeLimit;
    let wakingUp: TimeLimit | undefined;
    const stop = () => {
      silence.stop();
      wakingUp?.stop();
    };
    const watched = new TransformStream<Uint8Array, Uint8Array>({
      start(controller) {
        const giveUp = () => {
          stop();
          controller.error(new ProviderSilence());
        };
        silence = new TimeLimit(ms, giveUp, () => {
          wakingUp ??= new TimeLimit(afterWakingMs, giveUp).unref();
        }).unref();
      },
      transform(bytes, controller) {
        silence.restart();
        wakingUp?.stop();
        wakingUp = undefined;
        controller.enqueue(bytes);
      },
      flush: stop,
      cancel: stop,
    });
    const { status, statusText, headers } = response;
    return new Response(response.body.pipeThrough(watched), { status, statusText, headers });
  };
}

/** A network that answers everything with a page of its own, until the person has signed in there. */
export class NetworkLoginPage extends Error {
  constructor() {
    super("A web page answers in place of the model provider");
  }
}

/** Fails when a web page answers: read as a model's answer it would be one that says nothing. */
export function withoutWebPages(inner: FetchFunction, isOwnServer: boolean): FetchFunction {
  return async (input, init) => {
    const response = await inner(input, init);
    if (!response.ok || !response.headers.get("content-type")?.startsWith("text/html")) return response;
    await response.body?.cancel();
    if (!isOwnServer) throw new NetworkLoginPage();
    throw new Error(`A web page answers at ${input}, not a model server. Check the server’s address.`);
  };
}

/** Takes the key out of what a provider answers to a request that it refuses, before anybody can show or keep it. */
export function withoutKeyInErrors(inner: FetchFunction, apiKey: string): FetchFunction {
  return async (input, init) => {
    const response = await inner(input, init);
    if (response.ok) return response;
    const { status, statusText } = response;
    const headers = new Headers(response.headers);
    // The text is no longer as it was sent.
    headers.delete("content-encoding");
    headers.delete("content-length");
    return new Response(redactKeyEcho(await response.text(), apiKey) || null, { status, statusText, headers });
  };
}

const CEREBRAS_QWEN = "qwen-3.8-27b";

type ChatMessage = { role: string; content?: unknown; reasoning_content?: unknown };

/** Cerebras takes one system message for this model, and its reasoning under another name. */
export function cerebrasQwenFetch(inner: FetchFunction): FetchFunction {
  return (input, init) => {
    const request = typeof init?.body === "string" ? chatRequest(init.body) : null;
    if (request?.model !== CEREBRAS_QWEN) return inner(input, init);
    const isSystem = ({ role }: ChatMessage) => role === "system";
    const instructions = request.messages.filter(isSystem).map(({ content }) => content);
    const messages = [
      ...(instructions.length > 0 ? [{ role: "system", content: instructions.join("\n\n") }] : []),
      ...request.messages.filter((message) => !isSystem(message)).map(withReasoningMoved),
    ];
    return inner(input, { ...init, body: JSON.stringify({ ...request, messages }) });
  };
}

function withReasoningMoved(message: ChatMessage): object {
  const { reasoning_content: reasoning, ...rest } = message;
  return message.role === "assistant" && typeof reasoning === "string" ? { ...rest, reasoning } : message;
}

function chatRequest(body: string): { model: unknown; messages: ChatMessage[] } | null {
  try {
    const request = JSON.parse(body);
    return Array.isArray(request?.messages) ? request : null;
  } catch {
    return null;
  }
}
