/*
 * Exercises FrameLog against real temporary files: each test writes raw bytes, lets the log catch
 * up, and compares the parsed frames. Numbering, paging, closing after a death and rereading a
 * replaced file are covered.
 */
import { appendFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { type FrameData, FrameLog } from "./frame-log.ts";

async function emptyLog() {
  const path = join(await temporaryFolder(), "events.ndjson");
  writeFileSync(path, "");
  return { path, log: new FrameLog(path) };
}

/** All frames, page by page. */
function framesOf(log: FrameLog): FrameData[] {
  log.catchUp();
  const frames: FrameData[] = [];
  // Ends because a page holds at least one frame while any are left.
  while (frames.length < log.length) frames.push(...log.page(frames.length));
  return frames;
}

test("a frame has the same number for who follows the log and for who reads it later", async () => {
  const { path, log } = await emptyLog();
  const large = { kind: "tool.media", recording: "é".repeat(100_000) };
  const written = Buffer.from(
    `{"n":1}\n\n  \n{"n":2\n[3]\nnull\n{"n":4}\r\n${JSON.stringify(large)}\n{"n":5}\n{"kind":"done"}`,
  );
  // The recording takes 200,000 bytes, so its line spans many looks, and a cut can fall inside a
  // two-byte "é".
  for (let from = 0; from < written.length; from += 9_999) {
    appendFileSync(path, written.subarray(from, from + 9_999));
    log.catchUp();
  }
  const frames = [{ n: 1 }, { n: 4 }, large, { n: 5 }];
  expect(framesOf(log)).toEqual(frames);
  expect(framesOf(new FrameLog(path))).toEqual(frames);
  log.forget();
  expect(framesOf(log)).toEqual(frames);

  // The engine died before the last line feed, yet it had written its end.
  log.fail("LOST", "");
  expect(framesOf(log)).toEqual([...frames, { kind: "done" }]);
});

test("an engine that died within a line gets its error on the next", async () => {
  const { path, log } = await emptyLog();
  writeFileSync(path, '{"n":1}\n{"kind":"do');
  log.fail("LOST", "Gone.");
  // Adds nothing, since the first error already counts as the end.
  log.fail("LOST", "Gone twice.");
  expect(framesOf(log)).toEqual([{ n: 1 }, { kind: "error", data: { code: "LOST", message: "Gone." } }]);
});

test("a page has at most 128 frames and 512 KiB, but always one frame", async () => {
  const { path, log } = await emptyLog();
  const frames = [...Array.from({ length: 130 }, (_, n) => ({ n })), { n: "x".repeat(600_000) }, { n: 131 }];
  writeFileSync(path, frames.map((frame) => `${JSON.stringify(frame)}\n`).join(""));
  log.catchUp();
  // From 128, two small frames fit before the 600,000-byte one, which then gets a page alone; 132
  // is past the end.
  expect([0, 128, 130, 131, 132].map((from) => log.page(from).length)).toEqual([128, 2, 1, 1, 0]);
});

test("a log that was replaced is read from its beginning", async () => {
  const { path, log } = await emptyLog();
  writeFileSync(path, '{"n":1}\n{"n":2}\n');
  log.catchUp();
  // Same inode and a larger size (22 bytes after 16), so only byte 15, no longer a line feed,
  // reveals the replacement.
  writeFileSync(path, '{"n":"other"}\n{"n":3}\n');
  expect(framesOf(log)).toEqual([{ n: "other" }, { n: 3 }]);
});
