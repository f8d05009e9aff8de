/*
 * Checks the store of sandboxed documents: addresses made from kind and content, the policy sent
 * along, refusals, and the limits on size and number. Each test fills a store of its own, because
 * reading a document changes which one is dropped next.
 */
import { expect, test } from "vitest";
import { SandboxedFrames } from "./sandboxed-frames.ts";

/**
 * Undefined means that the store gave no response at all, unlike a 404 for a frame address that it
 * does not hold.
 */
const status = (frames: SandboxedFrames, url: string, method = "GET") => frames.response(url, method)?.status;

test("a document is served under the policy of its kind, at one URL for its content", async () => {
  const frames = new SandboxedFrames();
  const url = frames.register("visual-reply", "<p>é</p>");
  expect(frames.register("visual-reply", "<p>é</p>")).toBe(url);
  expect(url).toMatch(/^tarn-local:\/\/app\/api\/sandboxed-frames\/visual-reply\/[0-9a-f]{64}$/);
  // The kind is part of the address, so equal content under another policy stays a separate
  // document.
  expect(frames.register("wireframe", "<p>é</p>")).not.toBe(url);

  const response = frames.response(url, "GET")!;
  expect(await response.text()).toBe("<p>é</p>");
  expect(response.headers.get("content-security-policy")).toMatch(
    /^sandbox allow-scripts; .*connect-src 'none'.*; frame-ancestors tarn-local:\/\/app$/,
  );
});

test("only a GET of a held document gets it", () => {
  const frames = new SandboxedFrames();
  const url = frames.register("wireframe", "x");
  const hash = url.split("/").at(-1)!;
  expect(status(frames, url, "POST")).toBe(405);
  // The hash matches only in lower case.
  expect(status(frames, url.replace(hash, hash.toUpperCase()))).toBe(404);
  expect(status(frames, url.replace("wireframe", "page"))).toBe(404);
  expect(status(frames, url.replace("wireframe", "workspace-file"))).toBe(404);
  expect(status(frames, "tarn-local://app/index.html")).toBeUndefined();
  expect(status(frames, url.replace("//app", "//thread"))).toBeUndefined();
});

test("a document has at most 2,000,000 characters", () => {
  const frames = new SandboxedFrames();
  const longest = "x".repeat(2_000_000);
  expect(status(frames, frames.register("workspace-file", longest))).toBe(200);
  // A document over the limit is refused outright, not cut short.
  expect(() => frames.register("workspace-file", `${longest}x`)).toThrow("The sandboxed document is too large.");
});

test("the document that was used least recently goes first, by number and by bytes", () => {
  const frames = new SandboxedFrames();
  const urls = Array.from({ length: 2_000 }, (_, index) => frames.register("wireframe", String(index)));
  // This read makes the first document the most recently used, so the 2,001st pushes out the
  // second instead.
  expect(status(frames, urls[0]!)).toBe(200);
  frames.register("wireframe", "one more");
  expect([urls[0]!, urls[1]!, urls[2]!].map((url) => status(frames, url))).toEqual([200, 404, 200]);

  // 6 MB each, of which eleven fit.
  const large = Array.from({ length: 12 }, (_, index) =>
    frames.register("wireframe", String(index).padEnd(2_000_000, "€")),
  );
  // The euro sign takes 3 bytes in UTF-8, so 2,000,000 characters come to about 6 MB, and the
  // twelfth document pushes out the first large one.
  expect(large.map((url) => status(frames, url))).toEqual([404, ...Array(11).fill(200)]);
  // The small documents were used before the large ones and had to go first.
  expect(status(frames, urls[0]!)).toBe(404);
});
