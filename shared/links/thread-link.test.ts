/*
 * Takes thread links through parsing and on to the route they open, and back from a parsed link to
 * its text. A fault in the scheme, host or thread id refuses the whole link, whereas a fault in an
 * optional part only drops that part.
 */
import { describe, expect, test } from "vitest";
import { parseThreadLink, threadLinkRoute, threadLinkText } from "./thread-link.ts";

const THREAD = "3f2504e0-4f89-11d3-9a0c-0305e82c3301";
const OTHER = "9b2f6a10-0000-4000-8000-00000000000a";
const THIRD = "9b2f6a10-0000-4000-8000-00000000000b";
const upper = (id: string) => id.toUpperCase();

describe("a thread link opens its route", () => {
  // The route lists its parameters in a fixed order, whatever the link's order, and codeComment
  // becomes codeCommentId there. "%2D" decodes to a hyphen before the anchor is matched; "%ZZ"
  // makes decoding throw, which costs the anchor but not the thread.
  test.each([
    [`tarn-local://thread/${upper(THREAD)}`, `/thread/${THREAD}`],
    [`tarn-local://THREAD/${THREAD}/`, `/thread/${THREAD}`],
    [
      `tarn-local://thread/${THREAD}?codeComment=${upper(THIRD)}&btw=${upper(OTHER)}#Response-${upper(OTHER)}`,
      `/thread/${THREAD}?btw=${OTHER}&codeCommentId=${THIRD}#response-${OTHER}`,
    ],
    [`tarn-local://thread/${THREAD}?messageComment=${OTHER}&x=1`, `/thread/${THREAD}?messageCommentId=${OTHER}`],
    [`tarn-local://thread/${THREAD}?btw=not-a-uuid`, `/thread/${THREAD}`],
    [`tarn-local://thread/${THREAD}#prompt%2D${OTHER}`, `/thread/${THREAD}#prompt-${OTHER}`],
    [`tarn-local://thread/${THREAD}#prompt-%ZZ`, `/thread/${THREAD}`],
    [`tarn-local://thread/${THREAD}#run-${OTHER}`, `/thread/${THREAD}`],
  ])("%s", (link, route) => {
    expect(threadLinkRoute(parseThreadLink(link)!)).toBe(route);
  });
});

test.each([
  ["a further path segment", `tarn-local://thread/${THREAD}/extra`],
  ["no thread", "tarn-local://thread/"],
  ["a port", `tarn-local://thread:8080/${THREAD}`],
  ["a user name", `tarn-local://me@thread/${THREAD}`],
  ["a password", `tarn-local://:secret@thread/${THREAD}`],
  ["the app's own host", `tarn-local://app/${THREAD}`],
  ["another scheme", `https://thread/${THREAD}`],
  ["no URL", THREAD],
  ["no text", 5],
])("%s is no thread link", (_name, text) => {
  expect(parseThreadLink(text)).toBeNull();
});

test("a link may have 2,048 characters", () => {
  const link = `tarn-local://thread/${THREAD}?x=`;
  // The padding lands in the value of x, a parameter the parser ignores, so length alone decides
  // between these two.
  expect(parseThreadLink(link.padEnd(2_048, "x"))).toEqual({ threadId: THREAD });
  expect(parseThreadLink(link.padEnd(2_049, "x"))).toBeNull();
});

// Equality holds because these ids are in lower case already: parsing lowers every id and the
// anchor.
test("the text of a link is read back to the same link", () => {
  const link = { threadId: THREAD, btw: OTHER, messageComment: THIRD, codeComment: OTHER, anchor: `comment-${THIRD}` };
  expect(parseThreadLink(threadLinkText(link))).toEqual(link);
});
