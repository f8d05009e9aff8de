/*
 * Checks how a recorded request is sorted into a kind, copied as a `fetch` call and written as an
 * archive entry. Each case starts from the same plain successful GET and changes only the fields
 * it is about.
 */
import { expect, test } from "vitest";
import type { NetworkEntry } from "../host/page-log.ts";
import { networkEntryKind, toFetchSnippet, toHarEntry } from "./network-entries.ts";

const entry = (fields: Partial<NetworkEntry>): NetworkEntry => ({
  id: "1",
  method: "GET",
  url: "http://shop.localhost/",
  status: 200,
  ok: true,
  durationMs: 12,
  error: null,
  startedAt: 0,
  endedAt: 12,
  requestHeaders: {},
  requestBody: null,
  responseHeaders: {},
  responseBody: null,
  ...fields,
});
const typed = (type: string) => ({ "Content-Type": type });

// The rows with a type and an address that disagree show that the type wins: a .png address
// answered with HTML is a doc. The address is compared without regard to case and may carry a
// query. `/apiary` is there because `/api` has to end at a word boundary.
test.each([
  ["xhr", { responseHeaders: typed("application/json; charset=utf-8") }],
  ["xhr", { url: "/api/users" }],
  ["xhr", { url: "/hats.json?size=58" }],
  ["doc", { url: "/hats.png", responseHeaders: typed("text/html; charset=utf-8") }],
  ["img", { url: "/hats.PNG?v=2" }],
  ["img", { responseBody: { kind: "binary" as const, contentType: "image/avif" } }],
  ["js", { url: "/src/main.ts" }],
  ["other", { url: "/apiary" }],
])("a request for %s is known by its type, else by its address: %o", (kind, fields) => {
  expect(networkEntryKind(entry(fields))).toBe(kind);
});

test("a request is copied as a call that repeats it, without what the browser adds", () => {
  // With only headers that the browser sets, nothing is left to pass, and the call shrinks to its
  // address.
  const own = { Cookie: "a=1", Host: "shop" };
  expect(toFetchSnippet(entry({ url: "/hats", requestHeaders: own }))).toBe('fetch("/hats")');
  const order = entry({
    method: "post",
    url: "/orders",
    requestHeaders: { ...own, Accept: "*/*" },
    requestBody: { kind: "text", text: '{"hat":1}' },
  });
  // The method comes out in capitals though it was recorded in small letters, and the quotes
  // within the body are escaped once more for the string literal.
  expect(toFetchSnippet(order)).toBe(
    'fetch("/orders", {\n  method: "POST",\n  headers: {\n    "Accept": "*/*",\n  },\n  body: "{\\"hat\\":1}",\n})',
  );
});

test("an archive holds what was sent and what came back", () => {
  const { request, response } = toHarEntry(
    entry({
      url: "http://shop.localhost/?size=58",
      requestBody: { kind: "formdata", entries: [["hat", "bowler"]] },
      responseHeaders: { Location: "/done" },
      responseBody: { kind: "text", text: "ok", contentType: "text/plain" },
    }),
  );
  // Form data is listed by its fields, so there is no text to measure and the size is -1.
  expect(request).toMatchObject({
    queryString: [{ name: "size", value: "58" }],
    postData: { mimeType: "application/x-www-form-urlencoded", params: [{ name: "hat", value: "bowler" }] },
    bodySize: -1,
  });
  expect(response).toMatchObject({
    content: { size: 2, mimeType: "text/plain", text: "ok" },
    redirectURL: "/done",
  });
  // The content of a binary body isn't recorded, only its size and type, so there is nothing to
  // post.
  expect(toHarEntry(entry({ requestBody: { kind: "binary", size: 3, type: "" } })).request).not.toHaveProperty(
    "postData",
  );
});
