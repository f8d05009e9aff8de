import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import { MAX_RECEIVED, NotServed, TooMuchReceived } from "./server.ts";

/**
 * Tells when the server can't be listened to any more: it sent too much, or broke an answer off. The client library
 * would wait on for either, or ask again.
 */
export function watchedFetch(
  base: FetchLike,
  { answersTo, failed }: { answersTo: "GET" | "POST"; failed(error: Error): void },
): FetchLike {
  let received = 0;
  let isKnown = false;
  return async (url, init) => {
    const response = await base(url, init);
    const { headers, status, statusText } = response;
    const method = init?.method ?? "GET";
    let isWanted = method === answersTo;
    // Later some servers call an empty answer so.
    const isPage = !isKnown && isWanted && response.ok && headers.get("content-type")?.startsWith("text/html");
    isKnown ||= isWanted;
    // The library would tell them in its own words, or try on.
    if (isPage || ([401, 403].includes(status) && (isWanted || method === "POST"))) {
      await response.body?.cancel();
      const error = new NotServed(status);
      failed(error);
      throw error;
    }
    if (!response.body) return response;
    const counted = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
      transform(bytes, controller) {
        received += bytes.byteLength;
        if (received <= MAX_RECEIVED) return controller.enqueue(bytes);
        const error = new TooMuchReceived();
        failed(error);
        throw error;
      },
      cancel() {
        isWanted = false;
      },
    });
    response.body.pipeTo(counted.writable).catch(() => {
      if (isWanted) failed(new Error("The server broke off its answer."));
    });
    return new Response(counted.readable, { status, statusText, headers });
  };
}
