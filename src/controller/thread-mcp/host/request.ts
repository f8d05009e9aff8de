import type { IncomingMessage } from "node:http";
import { HttpError } from "./http-error.ts";

export const MAX_BODY_BYTES = 10 * 1_024 * 1_024;
/** For what somebody sends who is not known yet. */
const MAX_STRANGER_BODY_BYTES = 128 * 1_024;
export const MAX_RUN_ARTIFACT_BYTES = 128 * 1_024 * 1_024;

/** A request to the tools of threads. Its body is read only when somebody asks for it. */
export class ThreadMcpRequest {
  readonly #message: IncomingMessage;
  /** Its method and path. */
  readonly key: string;
  readonly query: URLSearchParams;
  /** Fires when nobody waits for the answer any more. */
  readonly requesterGone: AbortSignal;

  constructor(message: IncomingMessage, requesterGone: AbortSignal) {
    const { pathname, searchParams } = new URL(message.url ?? "/", "http://127.0.0.1");
    this.#message = message;
    this.key = `${message.method} ${pathname}`;
    this.query = searchParams;
    this.requesterGone = requesterGone;
  }

  /** A header that came several times counts with its first value. */
  header(name: string): string | undefined {
    return this.#message.headersDistinct[name]?.[0];
  }

  /** Without a known caller only a short body is read, since any program may send one. */
  async json({ isKnown }: { isKnown: boolean }): Promise<unknown> {
    if (this.#message.method !== "POST") return null;
    const limit = isKnown ? MAX_BODY_BYTES : MAX_STRANGER_BODY_BYTES;
    const text = (await readRaw(this.#message, limit, "request body too large")).toString();
    if (!text) return null;
    try {
      return JSON.parse(text);
    } catch {
      throw new HttpError(400, "invalid JSON body");
    }
  }

  upload(): Promise<Buffer> {
    return readRaw(this.#message, MAX_RUN_ARTIFACT_BYTES, "artifact too large");
  }
}

async function readRaw(message: IncomingMessage, limit: number, refusal: string): Promise<Buffer> {
  // Who says so beforehand gets the refusal for certain; otherwise the connection ends with it.
  if (Number(message.headers["content-length"]) > limit) throw new HttpError(413, refusal);
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of message as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > limit) throw new HttpError(413, refusal);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, size);
}
