/*
 * Checks that pictures and recordings leave a tool's event and come back as addresses, with real
 * files and rows in a temporary folder and database. `browserTools` runs each result through
 * `withStoredMedia` under the same call id, so what tells two captures apart is their bytes or
 * their recording key.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { screenshotName } from "#lib/capture/media-names.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { temporaryRuns } from "#test/runs.ts";
import { ArtifactFiles } from "./artifact-files.ts";
import { RunMedia } from "./run-media.ts";
import { withStoredMedia } from "./tool-media.ts";

/**
 * `run` is handed out as the very object that `store` uses, so a test can change its thread later
 * and make storing fail.
 */
async function browserTools() {
  const { database, sqlite, submit } = await temporaryRuns();
  const run = submit();
  const log: string[] = [];
  const options = {
    media: new RunMedia(database, new ArtifactFiles(database.dataDir)),
    // Keeps the messages, so that a test can count the failures that were only logged.
    log: (message: string) => log.push(message),
  };
  return {
    run,
    log,
    media: options.media,
    folder: join(database.dataDir, "artifacts", run.threadId, run.id),
    async store(result: Record<string, unknown>): Promise<unknown> {
      const event: TarnEvent = { kind: "tool.media", data: { id: "call-1", result } };
      const stored = await withStoredMedia(event, run, options);
      return stored.kind === "tool.media" && stored.data.result;
    },
    rows: () =>
      sqlite.prepare("SELECT id, storage_key AS key, size_bytes AS size, meta_json AS meta FROM artifacts").all(),
  };
}
const base64 = (text: string) => Buffer.from(text).toString("base64");

test("pictures become files once, with what they prove, and the event keeps their address", async () => {
  const { store, rows, run, media, folder } = await browserTools();
  // Only the assertion with a detail becomes a check; the click proves nothing and is left out of
  // the meta.
  const steps = [
    { kind: "click", ok: true },
    { kind: "assert", ok: true, detail: "Saved" },
  ];
  const capture = { ok: true, steps, summary: "It saves.", screenshotJpegB64: base64("picture") };
  const { screenshotUrl, ...rest } = (await store(capture)) as Record<string, unknown>;
  expect(rest).toEqual({ ok: true, steps, summary: "It saves." });
  // The same call with the same picture finds the row that is there and gets its address again.
  expect(await store(capture)).toMatchObject({ screenshotUrl });
  const [row, ...others] = rows();
  expect([screenshotUrl, others]).toEqual([`/api/artifacts/${row!["id"]}`, []]);
  // The key starts with the thread's id, so it is read from two levels above the run's folder.
  expect(await readFile(join(folder, "../..", ...String(row!["key"]).split("/")), "utf8")).toBe("picture");
  const checks = [{ ok: true, label: "Saved" }];
  expect(JSON.parse(String(row!["meta"]))).toEqual({ source: "browser_tool", checks, summary: "It saves." });

  // The tool itself may have brought the picture before, to learn its address.
  const bytes = Buffer.from("early");
  // The name must be the one that `withStoredMedia` will form: the result has no
  // `screenshotAttemptId`, so the call id stands in for it.
  const path = {
    threadId: run.threadId,
    runId: run.id,
    kind: "screenshot",
    filename: screenshotName("call-1", bytes),
  } as const;
  const { url } = await media.storeRunMedia({ ...path, bytes: () => bytes });
  // The file stays as it was, but the row takes the meta that comes with the result.
  expect(await store({ summary: "Early", screenshotJpegB64: base64("early") })).toMatchObject({ screenshotUrl: url });
  expect(JSON.parse(String(rows().at(-1)!["meta"]))).toMatchObject({ summary: "Early" });

  // A failed step makes the picture one of a failure. Its reason is the step's kind and the first
  // line of its error.
  await store({ ok: false, steps: [{ kind: "click", ok: false, error: "timeout\nlog" }], screenshotJpegB64: "aaaa" });
  expect(JSON.parse(String(rows().at(-1)!["meta"]))).toMatchObject({ outcome: "failed", error: "click: timeout" });
});

test("a recording that grows keeps its address, and one that can't be stored costs nothing else", async () => {
  const { store, rows, run, folder, log } = await browserTools();
  const record = (text: string, more = {}) =>
    store({ recordingB64: base64(text), recordingFormat: "webm", recordingKey: "tour", ...more });
  const first = await record("one");
  // The key gives both recordings one name, so the second replaces the bytes while the row keeps
  // its id.
  expect(await record("longer")).toEqual(first);
  // One row, whose size is that of "longer", not of "one".
  expect(rows()).toMatchObject([{ size: 6 }]);
  expect(await readFile(join(folder, "video/tour.webm"), "utf8")).toBe("longer");
  // Their names differ in their ends only, or in what a file's name leaves out.
  const others = ["signing-in-with-a-password-and-a-code", "signing-in-with-a-password-and-a-key", "t.our", "tou.r"];
  // Stored at the same time, and each must get an address of its own.
  const urls = await Promise.all(others.map((recordingKey) => record(recordingKey, { recordingKey })));
  expect(new Set(urls.map((told) => (told as { recordingUrl: string }).recordingUrl)).size).toBe(others.length);

  // This is no UUID, so `storeRunMedia` refuses both files.
  run.threadId = "no thread";
  // The picture is small enough to stay in the event as a data address; for the recording there is
  // only a mark that it is unavailable.
  expect(await record("lost", { screenshotJpegB64: base64("kept") })).toMatchObject({
    recordingUnavailable: true,
    screenshotUrl: `data:image/jpeg;base64,${base64("kept")}`,
  });
  // One message for the picture and one for the recording.
  expect(log).toHaveLength(2);
});
