import { createHash, randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { publishedArtifact } from "#test/published-artifact.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { HttpAnswer } from "./answers.ts";
import { withArtifactRuntime } from "./artifact-runtime.ts";
import type { ArtifactHttpRequest } from "./request.ts";

const origin = "tarn-local://app";
/**
 * The artifact's title. It closes a script element and holds both kinds of quotes, so a place in
 * the viewer page that forgets to escape it shows up as a plain `alert("`.
 */
const HOSTILE = `</script><script>alert("it's")`;

/**
 * Each asset holds nothing but its own name in a comment, so a test can tell which one was
 * inserted and can work out its hash. Each test calls this anew and shares no artifact with
 * another.
 */
async function served() {
  const artifactViewerDir = await temporaryFolder();
  for (const name of ["viewer.js", "viewer.css", "bridge.js", "diagrams.js"])
    await writeFile(join(artifactViewerDir, name), `/* ${name} */`);
  const controller = await temporaryController({ artifactViewerDir });
  const files = { "index.html": "<body>Plan</body>", "a b/film.mp4": "0123456789", "style.css": "a{}" };
  const { revision, slug } = await publishedArtifact(controller, { title: HOSTILE, files });
  const ask = async (path: string, more: Partial<ArtifactHttpRequest> = {}) => {
    // The service takes path and search apart: `/a/x?embed=1` is sent as `/a/x` and `?embed=1`.
    // Fields in `more` are spread last and so win over these.
    const [pathname = "", query] = path.split("?");
    const search = query ? `?${query}` : "";
    return controller.artifactHttp.serve({ origin, path: pathname, search, ...more });
  };
  return { ask, controller, revision, slug };
}

/**
 * Works for both kinds of body, since `Buffer.from` takes a string as well as bytes; the cast only
 * satisfies the types.
 */
const textOf = ({ body }: HttpAnswer) => Buffer.from(body as Uint8Array).toString();

test("the viewer runs its own script only, and shows texts as texts", async () => {
  const { ask, revision, slug } = await served();
  const page = await ask(`/a/${slug}/`);
  const html = textOf(page);
  const hash = createHash("sha256").update("/* viewer.js */").digest("base64");
  expect(page.headers["content-security-policy"]).toContain(`script-src 'sha256-${hash}';`);
  expect(html).not.toContain('alert("');
  expect(html).toContain(`src="/a/${slug}/files/__revision__/${revision}/index.html"`);
  expect(html).toContain("Back to thread");
  expect(textOf(await ask(`/a/${slug}?embed=1`))).not.toContain("Back to thread");
});

test("a page carries the viewer's scripts under its revision alone, and reaches the files of that revision", async () => {
  const { ask, revision, slug } = await served();
  const root = `/a/${slug}/files/`;
  expect(textOf(await ask(`${root}index.html`))).toBe("<body>Plan</body>");
  const shown = await ask(`${root}__revision__/${revision}/index.html`);
  expect(textOf(shown)).toBe("<body>Plan<script>/* bridge.js */</script><script>/* diagrams.js */</script></body>");
  // The length must be that of the page with its scripts in it, not of the stored file.
  expect(shown.headers).toMatchObject({
    "content-length": String((shown.body as Uint8Array).length),
    "content-type": "text/html; charset=utf-8",
    "content-security-policy": expect.stringContaining(`connect-src ${origin}${root}__revision__/${revision}/;`),
  });
  // The same range goes to both files. The three-byte stylesheet ignores it and comes whole, while
  // the film gives bytes 2 to 4 of its ten, both ends included: `234`.
  const range = "bytes=2-4";
  expect(await ask(`${root}style.css`, { range })).toMatchObject({ status: 200, headers: { "content-length": "3" } });
  const film = await ask(`${root}a%20b/film.mp4`, { range });
  expect(film).toMatchObject({ status: 206, headers: { "content-range": "bytes 2-4/10" } });
  expect(textOf(film)).toBe("234");
  // A Mac's disk finds it so too.
  expect(textOf(await ask(`${root}Style.CSS`))).toBe("a{}");
});

test("what is not there is told by its status", async () => {
  const { ask, controller, slug } = await served();
  // Well formed, but it names nothing. As a revision it gets 404, whereas `1` gets 400, because
  // the form is checked before the lookup.
  const other = randomUUID();
  for (const [path, status, body] of [
    [`/a/${other}`, 404, "<!doctype html>"],
    [`/a/${other}/files/index.html`, 404, "Artifact not found"],
    [`/a/${slug}/files`, 404, "Not found"],
    [`/a/${slug}/files/`, 400, "slug and file path required"],
    [`/a/${slug}/files/%zz`, 400, "slug and file path required"],
    [`/a/${slug}/files/gone.html`, 404, "File not found"],
    [`/a/${slug}/files/__revision__/1/index.html`, 400, "Invalid artifact revision"],
    [`/a/${slug}?revision=${other}`, 404, "Artifact version not found"],
    ["/a/%zz", 400, "slug required"],
    ["/other", 404, "Not found"],
  ] as const) {
    // The path is compared too, so that a failing row names itself. Only the beginning of the body
    // counts, which lets `<!doctype html>` stand for the whole page.
    const answer = await ask(path);
    expect([path, answer.status, textOf(answer).slice(0, body.length)]).toEqual([path, status, body]);
  }
  // The artifact was served a moment ago in the loop above, so the answers below also show that
  // its visibility is not remembered from one request to the next.
  controller.database.sqlite.exec("UPDATE web_artifacts SET visibility = 'revoked'");
  expect((await ask(`/a/${slug}`)).status).toBe(404);
  expect((await ask(`/api/artifact-review/${slug}`)).status).toBe(404);
});

test("only a viewer that was made here can write a review", async () => {
  const { ask, controller, revision, slug } = await served();
  const draft = `/api/artifact-review/${slug}/draft`;
  const body = JSON.stringify({ revisionId: revision, baseVersion: 0, response: { note: "Bigger" } });
  const reviewToken = controller.artifactHttp.reviewToken(slug);
  // A write that would succeed. The cases below change one field at a time, so the status they get
  // comes from that field; the unchanged write comes last and leaves the draft at version 1.
  const write = { method: "POST", body, reviewToken } as const;
  const statusOf = async (more: Partial<ArtifactHttpRequest>) => (await ask(draft, { ...write, ...more })).status;
  // This token is made with the right key but for another name, so it must not open this artifact.
  expect(await statusOf({ reviewToken: controller.artifactHttp.reviewToken(revision) })).toBe(403);
  expect(await statusOf({ reviewToken: null })).toBe(403);
  expect(await statusOf({ requestOrigin: "https://evil.example" })).toBe(403);
  expect(await statusOf({ method: "GET" })).toBe(405);
  expect(await statusOf({ body: "{" })).toBe(400);
  expect(await statusOf({ body: "{}" })).toBe(400);
  expect(await statusOf({})).toBe(200);
  const review = await ask(`/api/artifact-review/${slug}`, { viewerName: " Ada " });
  expect(JSON.parse(review.body as string)).toMatchObject({ draft: { response: { note: "Bigger" }, version: 1 } });
});

test.each([
  ["<body>a</body></html>", "<body>a|</body></html>"],
  ["a</BODY >\n<!-- </body> -->\n</html> ", "a|</BODY >\n<!-- </body> -->\n</html> "],
  // A text in a script is no tag, and a page that is cut there is lost.
  ["<script>'</body>'</script>a", "<script>'</body>'</script>a|"],
  ["a</body> b", "a</body> b|"],
  ["", "|"],
])("%j gets the scripts at its end", (page, expected) => {
  // The leading é is the single byte E9 in latin1, which is not valid UTF-8 here. It would be lost
  // if the page were decoded and written again as UTF-8. The one empty script is then swapped for
  // `|` to mark where it was put.
  const latin = Buffer.from(`\u00e9${page}`, "latin1");
  const added = withArtifactRuntime(latin, [""]).toString("latin1");
  expect(added.replace("<script></script>", "|")).toBe(`\u00e9${expected}`);
});
