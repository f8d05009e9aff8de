/*
 * Wraps window.fetch so that each call made while capturing posts a start message and later an end
 * message under the same id. One FetchRequest stands for one call and holds that id and the
 * starting time. The page receives the browser's own response or error, while the body is read
 * from a clone alongside.
 */
import type { ResponseBody } from "#shared/preview-messages.ts";
import { messageOf } from "../core/message-of.ts";
import type { WindowLink } from "../core/window-link.ts";
import { nextRequestId, readText, requestBodyOf, snapshotHeaders, textOf } from "./request-records.ts";

/** Shows the window what the page fetches. The page gets what it would get anyway, and never waits for more. */
export function captureFetch(link: WindowLink): void {
  const own = window.fetch;
  window.fetch = function (this: Window, ...args) {
    if (!link.capturing) return own.apply(this, args);
    const request = new FetchRequest(link, args);
    return own.apply(this, args).then(
      (response) => {
        // Not awaited, so the page needn't wait for the body. The clone is still made within this
        // call, before the page gets the response; a body already in use can't be cloned.
        void request.answered(response);
        return response;
      },
      (error) => {
        request.failed(error);
        throw error;
      },
    );
  };
}

class FetchRequest {
  readonly #link: WindowLink;
  readonly #begun = Date.now();
  readonly #end = { type: "tarn:network", phase: "end", id: nextRequestId() } as const;

  constructor(link: WindowLink, [input, init]: Parameters<typeof fetch>) {
    this.#link = link;
    const asked = input instanceof Request ? input : undefined;
    link.post({
      type: "tarn:network",
      phase: "start",
      id: this.#end.id,
      method: textOf(init?.method ?? asked?.method ?? "GET"),
      url: textOf(asked?.url ?? input),
      requestHeaders: snapshotHeaders(init?.headers ?? asked?.headers),
      requestBody: requestBodyOf(init?.body),
      ts: this.#begun,
    });
  }

  /** Copies the answer before the page can read it. */
  async answered(response: Response): Promise<void> {
    if (!this.#link.capturing) return;
    // Taken before the body is read, so durationMs ends with the headers: begun at 1000 and
    // answered at 1250 gives 250, however long the body takes.
    const ts = Date.now();
    const { ok, status } = response;
    const responseHeaders = snapshotHeaders(response.headers);
    const contentType = responseHeaders["content-type"] ?? "";
    // Here "binary" means that cloning or reading failed; the content type is not consulted.
    const responseBody = await readText(response).then(
      (text): ResponseBody => ({ kind: "text", text, contentType }),
      (): ResponseBody => ({ kind: "binary", contentType }),
    );
    // Capturing may have ended while the body was coming in.
    if (!this.#link.capturing) return;
    this.#link.post({ ...this.#end, status, ok, durationMs: ts - this.#begun, responseHeaders, responseBody, ts });
  }

  failed(error: unknown): void {
    const ts = Date.now();
    this.#link.post({ ...this.#end, status: 0, ok: false, durationMs: ts - this.#begun, error: messageOf(error), ts });
  }
}
