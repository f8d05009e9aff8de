/*
 * Replaces three methods of XMLHttpRequest.prototype to report requests made the older way. Open
 * starts a record, setRequestHeader fills it, and send posts it as the start message and has the
 * end reported. The records hang on the request objects in a WeakMap, so they don't keep these
 * alive.
 */
import type { ResponseBody } from "#shared/preview-messages.ts";
import type { WindowLink } from "../core/window-link.ts";
import { nextRequestId, requestBodyOf, textOf, truncate } from "./request-records.ts";

type OpenedRequest = { id: string; method: string; url: string; requestHeaders: Record<string, string> };

/** Shows the window what the page asks for in the older way. */
export function captureXhr(link: WindowLink): void {
  const requests = new WeakMap<XMLHttpRequest, OpenedRequest>();
  const { open, setRequestHeader, send } = XMLHttpRequest.prototype;

  XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, ...args: unknown[]) {
    const [method, url] = args;
    // The same object may be opened again after capturing has ended, and must not be followed
    // under its former record.
    requests.delete(this);
    if (link.capturing) {
      requests.set(this, {
        id: nextRequestId(),
        method: textOf(method || "GET"),
        url: textOf(url),
        requestHeaders: {},
      });
    }
    // Passes on just as many arguments as came: an explicit undefined for async would make the
    // request synchronous.
    return open.apply(this, args as Parameters<typeof open>);
  };
  XMLHttpRequest.prototype.setRequestHeader = function (name, value) {
    const request = requests.get(this);
    if (request) request.requestHeaders[textOf(name).toLowerCase()] = textOf(value);
    setRequestHeader.call(this, name, value);
  };
  XMLHttpRequest.prototype.send = function (body) {
    const request = requests.get(this);
    // Comes before the real send, because a synchronous request fires loadend before send returns.
    if (link.capturing && request) follow(link, this, request, body);
    send.call(this, body);
  };
}

function follow(link: WindowLink, xhr: XMLHttpRequest, request: OpenedRequest, body: unknown): void {
  const begun = Date.now();
  link.post({ type: "tarn:network", phase: "start", ...request, requestBody: requestBodyOf(body), ts: begun });
  const reportEnd = () => {
    if (!link.capturing) return;
    const { status } = xhr;
    const responseHeaders = headersOf(xhr.getAllResponseHeaders());
    const ts = Date.now();
    link.post({
      type: "tarn:network",
      phase: "end",
      id: request.id,
      status,
      ok: status >= 200 && status < 400,
      durationMs: ts - begun,
      responseHeaders,
      responseBody: responseBodyOf(xhr, responseHeaders["content-type"] ?? ""),
      ts,
    });
  };
  // The event loadend follows success, error, abort and timeout alike; without a response the
  // status is 0 and ok is false. Once, because a reused object gets a new listener with each send.
  xhr.addEventListener("loadend", reportEnd, { once: true });
}

function headersOf(lines: string): Record<string, string> {
  const headers = lines.split(/\r?\n/).map((line) => [line, line.indexOf(":")] as const);
  return Object.fromEntries(
    headers
      .filter(([, colon]) => colon > 0)
      .map(([line, colon]) => [line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim()]),
  );
}

function responseBodyOf(xhr: XMLHttpRequest, contentType: string): ResponseBody {
  const { responseType } = xhr;
  // Reading responseText throws for other response types. JSON that failed to parse has a null
  // response and is told as "null".
  if (responseType === "" || responseType === "text") {
    return { kind: "text", text: truncate(xhr.responseText), contentType };
  }
  if (responseType !== "json") return { kind: "binary", contentType };
  return { kind: "text", text: truncate(JSON.stringify(xhr.response)), contentType };
}
