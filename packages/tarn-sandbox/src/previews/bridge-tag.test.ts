/*
 * Checks how the bridge's script tag gets into a page, and which answers may take it. One table
 * injects the tag into whole pages and compares the text. PageHead gets its own table, since a
 * streamed page arrives in pieces and the end of its head must be found without the rest. The last
 * tests cover the origin written into the tag and the headers that decide whether an answer is
 * touched at all.
 */
import { expect, test } from "vitest";
import { bridgeTagForParentOrigin, injectBridgeTag, shouldInjectPreviewBridge } from "./bridge-tag.ts";
import { PageHead } from "./page-head.ts";

const TAG = bridgeTagForParentOrigin("tarn-local://APP/index.html");

// An expected value of undefined means that the page itself stays unchanged and only gains the
// tag. The rows also fix that markup within comments and quoted attributes does not count, that
// <header> is no <head>, that a text without "<" gets no tag, and that a meta element is dropped
// only if its http-equiv attribute names the policy.
test.each([
  ["<html><HEAD>a</HEAD><body>b", `<html><HEAD>${TAG}a</HEAD><body>b`],
  [`\n<!DOCTYPE html><!-- <head> --><html lang="a>b"><title>c`, undefined],
  ["<p>$&</p><BODY class>b", `${TAG}<p>$&</p><BODY class>b`],
  ["<header>a", `${TAG}<header>a`],
  ["plain", "plain"],
  [`<meta charset=x><META content="a" http-equiv=' Content-Security-Policy '><p>`, `${TAG}<meta charset=x><p>`],
  ["<meta http-equiv=content-security-policy/><metadata><meta ", `${TAG}<metadata><meta `],
  ["<meta name=http-equiv content='content-security-policy'>", undefined],
])("the tag comes into %j before all else that counts", (page, expected) => {
  // Where no result is spelled out, the tag belongs before <title>, or at the very start if there
  // is none: indexOf then gives -1, which Math.max lifts to 0.
  const at = Math.max(page.indexOf("<title>"), 0);
  expect(injectBridgeTag(page, "tarn-local://app")).toBe(expected ?? page.slice(0, at) + TAG + page.slice(at));
});

// The first text must leave the head open, and the second must end it. The rows put tags into
// attributes, scripts and comments, begin with the bytes of a UTF-8 byte order mark, and cut a tag
// in two after "<sc".
test.each([
  ["<!doctype html><html><head><meta content='a>b'><script>'<p>'</script><title>a</title></head>", "<body>"],
  ["\xEF\xBB\xBF<!-- <p> --> <link href=a><style>", "</style>b"],
  ["<sc", "ript></script><p>"],
  ["<noscript><img></noscript>", "Loading…"],
])("the head %j goes on, until %j comes", (head, rest) => {
  const page = new PageHead();
  // One byte at a time is the hardest split a stream can bring, so no answer may depend on a tag
  // arriving whole. In latin1 each character of these heads is one byte, which keeps the byte
  // order mark as written.
  for (const byte of Buffer.from(head, "latin1")) expect(page.add(Buffer.of(byte))).toBe(false);
  expect(page.add(Buffer.from(rest, "latin1"))).toBe(true);
});

test("the tag names the origin that may drive the page", () => {
  expect(TAG).toContain('data-tarn-parent-origin="tarn-local://app"');
  expect(bridgeTagForParentOrigin("http://app.localhost/x?y")).toContain('origin="http://app.localhost"');
  // The first is no absolute URL, the second has another scheme, and the quote in the third would
  // end the tag's attribute early.
  for (const wrong of ["app", "file:///x", 'tarn-local://a"b'])
    expect(() => bridgeTagForParentOrigin(wrong)).toThrow(TypeError);
});

// Only a directive named exactly sandbox keeps the script out, in any case of letters: "sandbox-x"
// is another word and does not count. A missing type counts as no page, a missing policy as no
// obstacle.
test.each([
  ["text/html; charset=utf-8", undefined, true],
  ["Application/XHTML+xml", "default-src 'self'; sandbox-x", true],
  ["text/html", "default-src 'self'; sandbox allow-scripts", false],
  ["text/html", "SANDBOX", false],
  ["text/plain", undefined, false],
  [undefined, undefined, false],
])("an answer of type %s with the policy %s takes the script: %s", (type, policy, takes) => {
  const headers = { "content-type": type, "content-security-policy": policy };
  expect(shouldInjectPreviewBridge(headers)).toBe(takes);
});
