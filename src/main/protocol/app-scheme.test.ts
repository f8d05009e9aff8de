/*
 * Sends Request objects straight to the handler from createAppScheme and checks the status,
 * headers and body that come back. Each test gets a fresh folder, into which it puts the files it
 * needs. Every call of ask builds a new scheme, so two requests share only that folder and
 * whatever the test passes as options. By default there is neither a controller nor a source of
 * attachments, so a test that needs one brings it.
 */
import { mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { SandboxedFrames } from "../side-windows/sandboxed-frames.ts";
import { type AppSchemeOptions, createAppScheme, type SchemeApi } from "./app-scheme.ts";
import type { ForumAttachmentSource } from "./forum-attachments.ts";

const ID = "9b2f6a10-0000-4000-8000-00000000000a";

let folder: string;
beforeEach(async () => {
  folder = await temporaryFolder();
});

async function put(path: string, content: string): Promise<void> {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), content);
}

/** Asks the scheme for a path of the app origin. */
function ask(path: string, init?: RequestInit, options: Partial<AppSchemeOptions> = {}): Promise<Response> {
  const scheme = createAppScheme({
    rendererDir: join(folder, "renderer"),
    mediaDir: join(folder, "media"),
    frames: new SandboxedFrames(),
    // The answer names the file instead of reading it, so a test sees which path was picked. The
    // odd content type shows that the loaded response's own header is kept.
    loadFile: async (file) => new Response(`file ${file}`, { headers: { "content-type": "text/x-loaded" } }),
    api: () => null,
    forumAttachments: () => null,
    viewerName: () => "You",
    log: () => {},
    ...options,
  });
  // A full address is used as it is, which lets a case name another scheme, host or port. A bare
  // path cannot be parsed alone and gets the app origin.
  return scheme(new Request(URL.canParse(path) ? path : `tarn-local://app${path}`, init));
}

/**
 * This consumes the body, so it can be called once for a response.
 */
const answerOf = async (response: Response) => [response.status, await response.text()];

describe("the window app's files", () => {
  beforeEach(async () => {
    await put("renderer/index.html", "page");
    await put("renderer/assets/a b.js", "script");
    await put("secret", "secret");
    // The link's own path lies within the renderer folder and only its target lies outside, so
    // comparing the text of paths would not be enough to refuse it.
    await symlink(join(folder, "secret"), join(folder, "renderer/link"));
  });

  // An encoded slash survives URL parsing, so the last path still holds its two dots when it is
  // decoded. It ends at the renderer folder's root and finds assets/a b.js there instead of
  // climbing out.
  test.each([
    ["/", "index.html"],
    ["/index.html?x=1#/new", "index.html"],
    ["/assets/a%20b.js", "assets/a b.js"],
    ["/..%2fassets%2fa%20b.js", "assets/a b.js"],
  ])("%s is %s, under the window's policy", async (path, file) => {
    const response = await ask(path);
    expect(response.headers.get("content-type")).toBe("text/x-loaded");
    expect(response.headers.get("content-security-policy")).toMatch(/^default-src 'self'; .*frame-ancestors 'none'/);
    expect(await answerOf(response)).toEqual([200, `file ${join(folder, "renderer", file)}`]);
  });

  // The URL parser itself resolves %2e%2e, so that path arrives as /secret, while ..%2fsecret
  // arrives unresolved. The %zz cannot be decoded and must give an answer, not an exception. The
  // last three differ from the app origin in host, port or scheme.
  test.each([
    "/missing.js",
    "/assets",
    "/..%2fsecret",
    "/%2e%2e/secret",
    "/link",
    "/assets%5ca%20b.js",
    "/index.html%00",
    "/%zz",
    `tarn-local://thread/${ID}`,
    "tarn-local://app:1/index.html",
    "https://app/index.html",
  ])("%s is not found", async (path) => {
    expect(await answerOf(await ask(path))).toEqual([404, "Not found"]);
  });
});

test("only what sandboxed frames load may be read from outside the app origin", async () => {
  await put("renderer/frame-runtime/icons.woff2", "font");
  await put("renderer/index.html", "page");
  const allowed = async (path: string) => (await ask(path)).headers.get("access-control-allow-origin");
  // Sandboxed frames have an opaque origin, so a font needs this header to load there. The
  // window's page must not carry it.
  expect([await allowed("/frame-runtime/icons.woff2"), await allowed("/index.html")]).toEqual(["*", null]);
});

test("a document without an origin reads the files of such documents, and no other", async () => {
  await put("renderer/frame-runtime/icons.woff2", "font");
  await put("renderer/index.html", "page");
  await put("media/thread-1/run_1/screenshot/a.png", "picture");
  // A document with an opaque origin sends the word "null" as its origin.
  const read = async (path: string) => (await ask(path, { headers: { origin: "null" } })).status;
  expect(await read("/frame-runtime/icons.woff2")).toBe(200);
  // The origin is checked before any route runs. That is why /a/plan gives 403 here, although
  // without a controller it would be 404.
  for (const path of ["/index.html", "/run-media/thread-1/run_1/screenshot/a.png", "/a/plan"]) {
    expect(await read(path), path).toBe(403);
  }
});

describe("run media", () => {
  // The extension is in capitals to show that the media type is found regardless of case.
  const VIDEO = "/run-media/thread-1/run_1/video/clip.MP4";
  beforeEach(async () => {
    await put("media/thread-1/run_1/video/clip.MP4", "0123456789");
    await put("media/thread-1/run_1/video/empty.webm", "");
    // This file and the next three exist on disk, so a 404 for them comes from the rules for
    // names, types and folders, not from a missing file.
    await put("media/thread-1/run_1/video/a..b.mp4", "x");
    await put("media/thread-1/run_1/video/clip.mov", "x");
    await put("media/thread-1/run_1/audio/clip.mp4", "x");
    await put("media/_thread/run_1/video/clip.mp4", "x");
    await put("outside.mp4", "secret");
    await symlink(join(folder, "outside.mp4"), join(folder, "media/thread-1/run_1/video/link.mp4"));
  });

  test("is served whole, or the part asked for", async () => {
    const whole = await ask(VIDEO);
    expect(Object.fromEntries(whole.headers)).toEqual({
      "accept-ranges": "bytes",
      "cache-control": "no-cache",
      "content-length": "10",
      "content-type": "video/mp4",
      "x-content-type-options": "nosniff",
    });
    expect(await answerOf(whole)).toEqual([200, "0123456789"]);

    // The last three of ten bytes are those at 7, 8 and 9.
    const part = await ask(VIDEO, { headers: { range: "bytes=-3" } });
    expect(part.headers.get("content-range")).toBe("bytes 7-9/10");
    expect(part.headers.get("content-length")).toBe("3");
    expect(await answerOf(part)).toEqual([206, "789"]);

    // Ten bytes end at position 9, so a range from 10 has nothing to give. The answer then states
    // only the size.
    const beyond = await ask(VIDEO, { headers: { range: "bytes=10-" } });
    expect([beyond.status, beyond.headers.get("content-range"), beyond.body]).toEqual([416, "bytes */10", null]);
    // An empty file is still found: it gives 200 with no bytes, not an error about ranges.
    expect(await answerOf(await ask("/run-media/thread-1/run_1/video/empty.webm"))).toEqual([200, ""]);
  });

  test.each([
    "/run-media/thread-1/run_1/video/missing.mp4",
    "/run-media/thread-1/run_1/video/clip.mov",
    "/run-media/thread-1/run_1/video/a..b.mp4",
    "/run-media/thread-1/run_1/video/link.mp4",
    `${VIDEO}/more`,
    "/run-media/thread-1/run_1/audio/clip.mp4",
    "/run-media/_thread/run_1/video/clip.mp4",
    "/run-media/thread-1/run_1/video/..%2fvideo%2fclip.mp4",
  ])("%s is not found", async (path) => {
    expect(await answerOf(await ask(path))).toEqual([404, "Not found"]);
  });

  // Open files are counted through /proc, which is why this runs on Linux only.
  test.runIf(process.platform === "linux")("an abandoned download leaves no file open", async () => {
    // The file is long so that a single read is unlikely to reach its end, which would close it
    // anyway.
    await put("media/thread-1/run_1/video/long.mp4", "x".repeat(1_000_000));
    const openFiles = async () => (await readdir("/proc/self/fd")).length;
    const before = await openFiles();
    const unread: Response[] = [];
    for (let i = 0; i < 20; i++) {
      // Each round leaves one body untouched and cancels another after its first chunk. The
      // untouched responses are kept in a list, so that garbage collection does not tidy up for
      // them.
      unread.push(await ask("/run-media/thread-1/run_1/video/long.mp4"));
      const reader = (await ask("/run-media/thread-1/run_1/video/long.mp4")).body!.getReader();
      await reader.read();
      await reader.cancel();
    }
    // Files close asynchronously, hence the waiting. A leak in either case would leave about 20
    // files open, well above the margin of 5 for unrelated ones.
    await vi.waitFor(async () => expect(await openFiles()).toBeLessThan(before + 5));
  });
});

describe("previews of workspace files", () => {
  const PATH = `/api/workspace/file-preview?threadId=${ID}&filePath=docs/plan.svg`;
  // Only the preview method answers; the rest of the API rejects.
  const previewing = (previewFile: SchemeApi["workspace.previewFile"]) => ({
    api: () => ({ ...unusedApi, "workspace.previewFile": previewFile }),
  });

  test("an image is served for display only", async () => {
    const previewFile = vi.fn(async () => ({ kind: "ok" as const, base64: btoa("<svg/>"), mime: "image/svg+xml" }));
    const response = await ask(PATH, { headers: { range: "bytes=1-3" } }, previewing(previewFile));
    // The range is not passed on: the controller is asked for the whole file, and the part is cut
    // afterwards.
    expect(previewFile).toHaveBeenCalledExactlyOnceWith({ threadId: ID, filePath: "docs/plan.svg" });
    expect(Object.fromEntries(response.headers)).toMatchObject({
      "cache-control": "no-store",
      "content-type": "image/svg+xml",
      "content-security-policy": "sandbox; default-src 'none'; style-src 'unsafe-inline'",
    });
    // The file is the six bytes of <svg/>, so bytes 1 to 3 are "svg".
    expect(await answerOf(response)).toEqual([206, "svg"]);
  });

  // The write and the two bad addresses run without a controller, yet give 405 and 404 instead of
  // 503. So the method and the address have to be checked before the controller is looked for.
  test.each([
    ["no such file", PATH, {}, previewing(async () => ({ kind: "not-found" })), [404, "Not found"]],
    ["a failure", PATH, {}, previewing(() => Promise.reject(new Error("gone"))), [503, "Preview unavailable"]],
    ["no controller yet", PATH, {}, {}, [503, "Preview unavailable"]],
    ["a write", PATH, { method: "POST" }, {}, [405, "Method not allowed"]],
    ["a path that climbs", PATH.replace("docs", ".."), {}, {}, [404, "Not found"]],
    ["no thread", PATH.replace(ID, "x"), {}, {}, [404, "Not found"]],
  ] satisfies [string, string, RequestInit, Partial<AppSchemeOptions>, unknown][])(
    "%s",
    async (_name, path, init, options, answer) => {
      expect(await answerOf(await ask(path, init, options))).toEqual(answer);
    },
  );
});

describe("forum attachments", () => {
  const PATH = `/api/forum/attachments/${ID}`;
  // It knows exactly one id, in lower case, and gives null for others.
  const source = (mediaType: string): ForumAttachmentSource => ({
    metadata: async (id) => (id === ID ? { mediaType, filename: "a.html", byteSize: 3 } : null),
    file: async (id) => (id === ID ? { mediaType, filename: "a.html", bytes: Buffer.from("abc") } : null),
  });
  const stored = (mediaType: string) => ({ forumAttachments: () => source(mediaType) });

  test("a page runs in a sandbox, an image needs none", async () => {
    const page = await ask(PATH, {}, stored("text/html"));
    // The pattern allows no sandbox permission besides scripts, so the page keeps an opaque origin
    // and cannot act as the app.
    expect(page.headers.get("content-security-policy")).toMatch(/^sandbox allow-scripts; default-src 'none';/);
    expect(page.headers.has("content-disposition")).toBe(false);
    expect(await answerOf(page)).toEqual([200, "abc"]);
    expect((await ask(PATH, {}, stored("image/png"))).headers.has("content-security-policy")).toBe(false);
  });

  test("a table is shown as text, and stored as a table", async () => {
    const typeOf = async (path: string) => (await ask(path, {}, stored("text/csv"))).headers.get("content-type");
    // Shown in place, the table is plain text that a browser displays; as a download it keeps its
    // stored type.
    expect([await typeOf(PATH), await typeOf(`${PATH}?download=1`)]).toEqual(["text/plain; charset=utf-8", "text/csv"]);
  });

  test("the query asks for a download or for the metadata", async () => {
    // The source compares ids exactly, so this succeeds only if the id in capitals is lowered
    // first.
    const download = await ask(`/api/forum/attachments/${ID.toUpperCase()}?download=1`, {}, stored("text/html"));
    expect(download.headers.get("content-disposition")).toBe('attachment; filename="a.html"');
    const metadata = await ask(`${PATH}?metadata=1`, {}, stored("text/html"));
    expect(await metadata.json()).toEqual({ mediaType: "text/html", filename: "a.html", byteSize: 3 });
    // Only the value 1 asks for metadata. Any other, such as "true", leaves the file itself as the
    // answer.
    expect(await answerOf(await ask(`${PATH}?metadata=true`, {}, stored("text/html")))).toEqual([200, "abc"]);
  });

  test("what is not there is not found", async () => {
    // The other id still has the form of a UUID, so it is the source that does not know it.
    const other = PATH.replace("9b2f", "0000");
    // The first request has no source at all, and is to look the same as an unknown id.
    for (const response of [ask(PATH), ask(other, {}, stored("x")), ask(`${other}?metadata=1`, {}, stored("x"))]) {
      expect(await answerOf(await response)).toEqual([404, "Not found"]);
    }
  });
});

describe("artifacts", () => {
  const REVIEW = "/api/artifact-review/plan";
  // One mock serves both reads and writes, so a test that expects no call covers the two at once.
  // The given fields replace those of the default answer.
  const answering = (answer: Partial<Awaited<ReturnType<SchemeApi["serveArtifact"]>>> = {}) => {
    const serve = vi.fn(async (_request: unknown) => ({
      status: 200,
      headers: { "x-own": "1" },
      body: "ok",
      ...answer,
    }));
    return { serve, options: { api: () => ({ ...unusedApi, serveArtifact: serve, serveArtifactWrite: serve }) } };
  };

  test("a read goes to the controller as it came", async () => {
    const { serve, options } = answering({ body: Buffer.from("bytes") });
    const response = await ask(
      "/a/pl%20an/files/x?revision=2",
      { headers: { range: `bytes=0-${"1".repeat(300)}` } },
      options,
    );
    // The path stays percent-encoded. The range is cut to 200 characters: "bytes=0-" takes 8 and
    // leaves 192 of the 300 digits.
    expect(serve).toHaveBeenCalledExactlyOnceWith({
      origin: "tarn-local://app",
      path: "/a/pl%20an/files/x",
      search: "?revision=2",
      range: `bytes=0-${"1".repeat(192)}`,
      method: "GET",
      viewerName: "You",
    });
    expect(response.headers.get("x-own")).toBe("1");
    expect(await answerOf(response)).toEqual([200, "bytes"]);
  });

  test("no page but the window app may use the microphone", async () => {
    const { options } = answering({ headers: { "content-type": "text/html; charset=utf-8" } });
    // The controller's answer has no such policy, so the scheme has to add it to the HTML page.
    expect((await ask("/a/plan", {}, options)).headers.get("permissions-policy")).toContain("microphone=()");
  });

  test("a write brings its body, where it comes from and its token", async () => {
    // The controller's own refusal has to come through. As this is also the status for a foreign
    // origin, the check that the mock was called tells the two apart.
    const { serve, options } = answering({ status: 403 });
    const headers = { origin: "tarn-local://app", "x-artifact-review-token": "token" };
    const response = await ask(`${REVIEW}/submit`, { method: "POST", body: '{"a":"ä"}', headers }, options);
    expect(serve).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({
        method: "POST",
        body: '{"a":"ä"}',
        requestOrigin: "tarn-local://app",
        reviewToken: "token",
      }),
    );
    expect(response.status).toBe(403);
  });

  // The last origin begins with the app's, so a comparison by prefix would let it in. A missing
  // origin counts as foreign too, and the token does not make up for it.
  test.each([undefined, "null", "http://localhost:3000", "tarn-local://app.example"])(
    "nothing is written for a page from %s",
    async (origin) => {
      const { serve, options } = answering();
      const headers = { ...(origin && { origin }), "x-artifact-review-token": "token" };
      const response = await ask(`${REVIEW}/submit`, { method: "POST", body: "{}", headers }, options);
      expect(response.status).toBe(403);
      expect(serve).not.toHaveBeenCalled();
    },
  );

  test("a body is read no further than it may be long", async () => {
    const { serve, options } = answering();
    const headers = { origin: "tarn-local://app" };
    // A request whose body is a stream must be given half duplex, or its constructor throws.
    const submit = (body: string | ReadableStream) =>
      ask(`${REVIEW}/submit`, { method: "POST", body, headers, duplex: "half" }, options);
    let chunks = 0;
    const endless = new ReadableStream({
      pull(controller) {
        chunks++;
        // With 100,000 bytes in each, the eleventh chunk passes the limit of 1,000,000. The bound
        // of 15 leaves room for chunks that are pulled ahead.
        controller.enqueue(new Uint8Array(100_000));
      },
    });
    expect(await answerOf(await submit(endless))).toEqual([413, "Request too large"]);
    expect(chunks).toBeLessThan(15);
    expect(await answerOf(await submit("x".repeat(1_000_001)))).toEqual([413, "Request too large"]);
    // This has to stand before the next line, whose body of exactly the limit does reach the mock.
    expect(serve).not.toHaveBeenCalled();
    expect((await submit("x".repeat(1_000_000))).status).toBe(200);
  });

  // Writing is for the review path and by POST only, and even HEAD is refused for a read.
  test.each([
    ["POST", "/a/plan"],
    ["PUT", `${REVIEW}/draft`],
    ["HEAD", "/a/plan"],
  ])("%s %s is not allowed", async (method, path) => {
    const { serve, options } = answering();
    expect(await answerOf(await ask(path, { method }, options))).toEqual([405, "Method not allowed"]);
    expect(serve).not.toHaveBeenCalled();
  });

  test("an unsatisfiable range has no body", async () => {
    // An empty string would still make a body, so the scheme has to turn it into null.
    expect((await ask("/a/plan", {}, answering({ status: 416, body: "" }).options)).body).toBeNull();
  });

  test("a failure is logged, and never kept by the page", async () => {
    const log = vi.fn();
    const failure = new Error("The local controller is disconnected.");
    const api = () => ({ ...unusedApi, serveArtifact: () => Promise.reject(failure) });
    const response = await ask("/a/plan", {}, { api, log });
    expect(response.headers.get("cache-control")).toBe("no-store");
    expect(await answerOf(response)).toEqual([503, "Artifact unavailable"]);
    expect(log).toHaveBeenCalledExactlyOnceWith("An artifact request failed.", failure);
    // Without a controller an artifact is not found, unlike a workspace preview, which gives 503
    // in that case.
    expect(await answerOf(await ask("/a/plan"))).toEqual([404, "Not found"]);
  });
});

test("the sample of a voice is played", async () => {
  // The sample is the bytes of the voice's own name, so "warm" cut to bytes 1 to 2 gives "ar".
  const api = () => ({ ...unusedApi, voiceSample: async (voice: string) => Uint8Array.from(Buffer.from(voice)) });
  const hear = (voice: string, init?: RequestInit) => ask(`/api/voice-samples/${voice}`, init, { api });
  expect(await answerOf(await hear("warm"))).toEqual([200, "warm"]);
  expect(await answerOf(await hear("warm", { headers: { range: "bytes=1-2" } }))).toEqual([206, "ar"]);
  expect((await hear("warm", { method: "POST" })).status).toBe(405);
  // Here the controller is present but its method rejects, which has to become an answer instead
  // of an exception.
  expect((await ask("/api/voice-samples/warm", {}, { api: () => unusedApi })).status).toBe(503);
});

test("sandboxed frames are served from memory", async () => {
  // The page lives in this one object, so the scheme must be given the same one; the default of
  // ask would be a new, empty one.
  const frames = new SandboxedFrames();
  const response = await ask(frames.register("wireframe", "<p>draft</p>"), {}, { frames });
  expect(await answerOf(response)).toEqual([200, "<p>draft</p>"]);
});

/**
 * A route that calls a method the test did not plan for gets a rejection, not a plausible answer.
 * These constants may stand last because the tests read them only when they run, after the whole
 * module has loaded.
 */
const unexpected = () => Promise.reject(new Error("This is not asked for."));
const unusedApi: SchemeApi = {
  "workspace.previewFile": unexpected,
  serveArtifact: unexpected,
  serveArtifactWrite: unexpected,
  voiceSample: unexpected,
};
