/*
 * Checks the answers for stored media, whole, in part, as a download and as metadata, with a stub
 * in place of `RunMedia` that knows the single id "v" and holds four bytes.
 */
import { expect, test } from "vitest";
import type { StoredMedia } from "./run-media.ts";
import { downloadName, serveMedia } from "./serve-media.ts";

const stored: StoredMedia = {
  threadId: "t",
  storageKey: "t/r/video/seg0.webm",
  contentType: "video/webm",
  sizeBytes: 4,
  meta: {},
};
const media = { get: (id: string) => (id === "v" ? stored : null), readBytes: async () => Buffer.from("wool") };
const ask = (path: string, search = "", range?: string) => serveMedia(media, { path, search, range });

test("a recording is served whole or in parts, and never as a page of its own", async () => {
  expect(await ask("/api/artifacts/v")).toMatchObject({
    status: 200,
    headers: {
      "content-type": "video/webm",
      "content-length": "4",
      "content-security-policy": expect.stringMatching(/^sandbox;/),
    },
    body: Buffer.from("wool"),
  });
  // Both ends of a range are included: bytes 1 to 2 of "wool" are "oo".
  expect(await ask("/api/artifacts/v", "", "bytes=1-2")).toMatchObject({
    status: 206,
    headers: { "content-range": "bytes 1-2/4", "content-length": "2" },
    body: Buffer.from("oo"),
  });
  // The last byte has index 3, so a range from 4 has nothing to give.
  expect(await ask("/api/artifacts/v", "", "bytes=4-")).toMatchObject({ status: 416, body: "" });
  // The stored name `seg0.webm` counts from 0, the name on disk from 1.
  const { headers } = await ask("/api/artifacts/v", "?download=1");
  expect(headers["content-disposition"]).toBe('attachment; filename="tarn-recording-1.webm"');
  const { body } = await ask("/api/artifacts/v", "?metadata=1");
  expect(JSON.parse(body as string)).toEqual({ mediaType: "video/webm", filename: "Artifact", byteSize: "4" });
  // An unknown id and a path of another shape are both 404, but only the first says that an
  // artifact is missing.
  expect((await ask("/api/artifacts/w")).body).toBe("artifact not found");
  expect((await ask("/a/slug")).status).toBe(404);
});

// The trailing dash of a segment is trimmed, while in a file name the space, the question mark and
// the quote each become a dash.
test.each([
  [{ segment: "Sign in flow!" }, stored.storageKey, "Sign-in-flow.webm"],
  [{ filename: 'a b?".png' }, stored.storageKey, "a-b--.png"],
  [{}, "t/r/screenshot/shot.png", "shot.png"],
])("%j of %s is downloaded as %s", (meta, storageKey, name) => {
  expect(downloadName({ meta, storageKey })).toBe(name);
});
