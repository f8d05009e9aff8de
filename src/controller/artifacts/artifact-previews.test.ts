/*
 * Opens previews against a real database, a temporary workspace folder and published artifacts.
 * The helper builds one thread that has a workspace, and the tests then vary where an artifact
 * came from to see whether the address leads to the workspace or to the published copy. The last
 * test goes through the refusals.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { artifactPreviewSchema } from "#ipc/artifacts.ts";
import { temporaryRuns } from "#test/runs.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ArtifactFiles } from "../storage/media/artifact-files.ts";
import { ArtifactPreviews } from "./artifact-previews.ts";
import type { NewArtifact } from "./web-artifacts.ts";
import { WebArtifacts } from "./web-artifacts.ts";

/** A thread's workspace with a page in it, and artifacts published from any thread. */
async function workspace() {
  const { database, sqlite, threadId, submit, newThread } = await temporaryRuns();
  const root = await temporaryFolder();
  await mkdir(join(root, ".artifacts/my plan"), { recursive: true });
  await writeFile(join(root, ".artifacts/my plan/index.html"), "<h1>Plan</h1>");
  // A link with an HTML name inside the folder: its name passes, and only reading it is refused.
  await symlink("my plan/index.html", join(root, ".artifacts/link.html"));
  const webArtifacts = new WebArtifacts(database, new ArtifactFiles(database.dataDir));
  // Just the first thread has a folder; any other id gets null, which is how a thread looks before
  // it has a workspace.
  const previews = new ArtifactPreviews({ webArtifacts, rootOf: (id) => (id === threadId ? root : null) });
  return {
    root,
    sqlite,
    threadId,
    newThread,
    webArtifacts,
    previews,
    /** As a window takes it. */
    open: async (target: Parameters<ArtifactPreviews["open"]>[0]) =>
      artifactPreviewSchema.parse(await previews.open(target)),
    // Publishes a valid page by default; a test passes only what matters to it, such as the source
    // or the entry.
    publish: (more: Partial<NewArtifact> = {}) =>
      webArtifacts.create({
        threadId,
        runId: submit().id,
        title: "Plan",
        visibility: "private",
        entryPath: "index.html",
        files: [
          { path: "index.html", content: "published", contentType: "text/html" },
          { path: "img/a.svg", content: "<svg/>", contentType: "image/svg+xml" },
        ],
        ...more,
      }),
  };
}

test("a page of the workspace opens where it is, also as the source of an artifact", async () => {
  const { open, publish, threadId } = await workspace();
  const filePath = ".artifacts/my plan/index.html";
  const root = `/api/workspace/artifacts/${threadId}/`;
  // The space is encoded in `url` but stays as it is in `filePath`.
  const opened = { status: "ok", root, filePath, url: `${root}my%20plan/index.html` };
  expect(await open({ threadId, filePath })).toEqual(opened);
  // The source names the same thread and folder, so the slug must lead to the very same answer as
  // the path did.
  const { slug } = await publish({ source: { threadId, dir: ".artifacts/my plan" } });
  expect(await open({ threadId, slug })).toEqual(opened);
});

test("an artifact from elsewhere opens as it was published last, with nothing left in the workspace", async () => {
  const { open, publish, threadId, newThread, root } = await workspace();
  // The folder's name exists in this workspace too, but the source belongs to another thread, so
  // the local page must not be taken for the artifact's.
  const { slug } = await publish({ source: { threadId: newThread(), dir: ".artifacts/my plan" } });
  expect(await open({ threadId, slug })).toMatchObject({ url: `/a/${slug}/files/index.html` });
  // Just what the helper wrote: opening a published artifact copies no file into the workspace.
  expect(await readdir(join(root, ".artifacts"))).toEqual(["link.html", "my plan"]);
  // Here the thread is the right one but the folder isn't there, so the published copy opens
  // instead.
  const lost = await publish({ source: { threadId, dir: ".artifacts/gone" } });
  expect(await open({ threadId, slug: lost.slug })).toMatchObject({ url: expect.stringMatching(/^\/a\//) });
});

test("what can't be opened says why", async () => {
  const { open, publish, sqlite, threadId, newThread } = await workspace();
  const refused = async (target: Parameters<typeof open>[0], reason: string) =>
    expect(open(target)).rejects.toThrow(reason);
  await refused({ threadId, filePath: ".artifacts/link.html" }, "The local artifact file is unavailable.");
  await refused({ threadId, filePath: "secret.html" }, "Select an HTML file in .artifacts");
  // The missing workspace is reported before the path is looked at, though no such page exists
  // either.
  await refused({ threadId: newThread(), filePath: ".artifacts/a.html" }, "not ready yet");
  await refused({ threadId, slug: randomUUID() }, "Artifact is no longer available.");
  // An SVG is a valid entry for publishing but can't be previewed as a page.
  const { slug } = await publish({ entryPath: "img/a.svg" });
  await refused({ threadId, slug }, "This artifact does not have a previewable HTML entry.");
  // The same artifact now fails for another reason: being revoked is checked before the kind of
  // its entry.
  sqlite.prepare("UPDATE web_artifacts SET visibility = 'revoked' WHERE slug = ?").run(slug);
  await refused({ threadId, slug }, "Artifact is no longer available.");
});
