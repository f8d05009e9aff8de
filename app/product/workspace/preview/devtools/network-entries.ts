/*
 * Derives from a recorded request what the network view and its exports need: a kind, a `fetch`
 * call, and an entry of an HTTP Archive. The kind comes from the content type if a pattern knows
 * it, and else from the address. The exports read the same entry and leave it unchanged. Header
 * names are compared without regard to case throughout, since they can be recorded in any.
 */
import type { NetworkEntry } from "../host/page-log.ts";

export const NETWORK_KINDS = ["doc", "xhr", "js", "css", "img", "font", "other"] as const;
export type NetworkKind = (typeof NETWORK_KINDS)[number];

/**
 * The first match wins, so the order matters: `image/svg+xml` has to meet the image pattern before
 * the one for `xml`, or icons would count as xhr.
 */
const TYPES: readonly [RegExp, NetworkKind][] = [
  [/^text\/html/, "doc"],
  [/^image\//, "img"],
  [/^font\/|woff/, "font"],
  [/javascript|typescript/, "js"],
  [/^text\/css/, "css"],
  [/json|xml|form-urlencoded/, "xhr"],
];
/**
 * An extension counts only at the end or before a query or fragment, which keeps `.js` from
 * matching `.json`. The `/api` pattern stands last, so `/api/logo.png` is still an image.
 */
const ADDRESSES: readonly [RegExp, NetworkKind][] = [
  [/\.(?:png|jpe?g|gif|webp|avif|svg|ico|bmp)(?:[?#]|$)/, "img"],
  [/\.(?:woff2?|ttf|otf|eot)(?:[?#]|$)/, "font"],
  [/\.(?:[cm]?js|[cm]?ts|[jt]sx|vue)(?:[?#]|$)/, "js"],
  [/\.(?:css|scss|sass|less)(?:[?#]|$)/, "css"],
  [/\.(?:html?|xhtml)(?:[?#]|$)/, "doc"],
  [/\/api\b|\.json(?:\?|$)/, "xhr"],
];

export function networkEntryKind({ url, responseHeaders, responseBody }: NetworkEntry): NetworkKind {
  const type = (headerOf(responseHeaders, "content-type") || responseBody?.contentType || "").toLowerCase();
  const address = url.toLowerCase();
  // A type that no pattern knows doesn't settle it: `/src/main.ts` sent as `text/plain` is still
  // js by its address.
  return (
    TYPES.find(([pattern]) => pattern.test(type))?.[1] ??
    ADDRESSES.find(([pattern]) => pattern.test(address))?.[1] ??
    "other"
  );
}

/**
 * `wanted` must be in small letters, since only the recorded name is lowered. A missing header
 * gives an empty string, which lets callers fall back with `||`.
 */
function headerOf(headers: NetworkEntry["requestHeaders"], wanted: string): string {
  return Object.entries(headers).find(([name]) => name.toLowerCase() === wanted)?.[1] ?? "";
}

/** What the browser sets by itself. */
const OWN_HEADERS = ["cookie", "content-length", "host", "connection", "accept-encoding"];

/** The request as a call that repeats it. */
export function toFetchSnippet({ method, url, requestHeaders, requestBody }: NetworkEntry): string {
  // `JSON.stringify` quotes names and values, so that quotes or line breaks in them can't break
  // the copied code.
  const headers = Object.entries(requestHeaders)
    .filter(([name]) => !OWN_HEADERS.includes(name.toLowerCase()))
    .map(([name, value]) => `    ${JSON.stringify(name)}: ${JSON.stringify(value)},`);
  const verb = method.toUpperCase();
  // GET is what `fetch` does by default, so it isn't written out. If no option remains, the call
  // has only its address.
  const options = [
    ...(verb === "GET" ? [] : [`  method: ${JSON.stringify(verb)},`]),
    ...(headers.length > 0 ? ["  headers: {", ...headers, "  },"] : []),
    ...(requestBody?.kind === "text" ? [`  body: ${JSON.stringify(requestBody.text)},`] : []),
  ];
  const address = JSON.stringify(url);
  return options.length === 0 ? `fetch(${address})` : [`fetch(${address}, {`, ...options, "})"].join("\n");
}

const pairs = (entries: Iterable<readonly [string, string]>) =>
  Array.from(entries, ([name, value]) => ({ name, value }));

/** The request as an entry of an HTTP Archive. */
export function toHarEntry(entry: NetworkEntry) {
  // An address without a host, such as `/hats?size=58`, can't be parsed alone and gets an empty
  // query list instead of an error. A request without a status or duration is written with 0, and
  // its error takes the place of the status text.
  const { method, url, status, error, durationMs, startedAt, requestHeaders, responseHeaders, responseBody } = entry;
  const body = entry.requestBody;
  const text = responseBody?.kind === "text" ? responseBody.text : "";
  return {
    startedDateTime: new Date(startedAt).toISOString(),
    time: durationMs ?? 0,
    request: {
      method,
      url,
      httpVersion: "HTTP/1.1",
      cookies: [],
      headers: pairs(Object.entries(requestHeaders)),
      queryString: pairs(URL.parse(url)?.searchParams ?? []),
      ...(body?.kind === "text" && {
        postData: { mimeType: headerOf(requestHeaders, "content-type") || "text/plain", text: body.text },
      }),
      ...(body?.kind === "formdata" && {
        postData: { mimeType: "application/x-www-form-urlencoded", params: pairs(body.entries) },
      }),
      headersSize: -1,
      bodySize: body?.kind === "text" ? body.text.length : -1,
    },
    response: {
      status: status ?? 0,
      statusText: error ?? "",
      httpVersion: "HTTP/1.1",
      cookies: [],
      headers: pairs(Object.entries(responseHeaders)),
      content: { size: text.length, mimeType: contentTypeOf(entry), text },
      redirectURL: headerOf(responseHeaders, "location"),
      headersSize: -1,
      bodySize: text.length,
    },
    cache: {},
    timings: { send: 0, wait: durationMs ?? 0, receive: 0 },
    serverIPAddress: "",
    connection: "",
  };
}

/**
 * The type noted with the body goes before the header. Without a recorded body the result is
 * empty, even if the header names a type.
 */
function contentTypeOf({ responseBody, responseHeaders }: NetworkEntry): string {
  if (responseBody?.kind === "binary") return responseBody.contentType || "application/octet-stream";
  if (responseBody?.kind === "text") {
    return responseBody.contentType || headerOf(responseHeaders, "content-type") || "text/plain";
  }
  return "";
}

/** Everything that a browser or another tool needs to show the requests again. */
export const toHar = (entries: readonly NetworkEntry[]): string =>
  JSON.stringify(
    { log: { version: "1.2", creator: { name: "Tarnwick", version: "1" }, entries: entries.map(toHarEntry) } },
    null,
    2,
  );
