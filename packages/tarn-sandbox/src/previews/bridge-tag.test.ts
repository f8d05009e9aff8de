import { expect, test } from "vitest";
import { bridgeTagForParentOrigin, injectBridgeTag, shouldInjectPreviewBridge } from "./bridge-tag.ts";

const TAG = bridgeTagForParentOrigin("tarn-local://APP/index.html");

test.each([
  ["<html><HEAD>a</HEAD><body>b", `<html><HEAD>a${TAG}</HEAD><body>b`],
  ["<p>$&</p><BODY class>b", `<p>$&</p>${TAG}<BODY class>b`],
  ["<p>a", `<p>a${TAG}`],
  ["plain", "plain"],
  [`<meta charset=x><META content="a" http-equiv=' Content-Security-Policy '><p>`, `<meta charset=x><p>${TAG}`],
  ["<meta http-equiv=content-security-policy/><metadata><meta ", `<metadata><meta ${TAG}`],
  ["<meta name=http-equiv content='content-security-policy'>", undefined],
])("the tag comes into %j", (page, expected) => {
  expect(injectBridgeTag(page, "tarn-local://app")).toBe(expected ?? page + TAG);
});

test("the tag names the origin that may drive the page", () => {
  expect(TAG).toContain('data-tarn-parent-origin="tarn-local://app"');
  expect(bridgeTagForParentOrigin("http://app.localhost/x?y")).toContain('origin="http://app.localhost"');
  for (const wrong of ["app", "file:///x", 'tarn-local://a"b'])
    expect(() => bridgeTagForParentOrigin(wrong)).toThrow(TypeError);
});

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
