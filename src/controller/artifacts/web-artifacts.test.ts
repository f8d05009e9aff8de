/*
 * Runs `WebArtifacts` against a temporary database and data directory, so real rows and files are
 * written. Each test starts from `published`, which stores version 1 of an artifact and hands back
 * the store along with the ids to work on it. From there the tests follow the chain of revisions:
 * publishing, restoring, two writers at once, feedback carried between versions, and the library
 * list. Where a state has no method here, such as a delivered feedback or an archived artifact,
 * the test writes it by SQL.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { artifacts } from "#ipc/artifacts.ts";
import type { ArtifactField } from "#lib/web-artifacts/feedback-manifest.ts";
import { canonicalArtifactContentType } from "#lib/web-artifacts/file-rules.ts";
import { temporaryRuns } from "#test/runs.ts";
import { ArtifactFiles } from "../storage/media/artifact-files.ts";
import { WebArtifacts } from "./web-artifacts.ts";

const FIELDS: ArtifactField[] = [{ id: "hats", label: "Hats", kind: "number", proposed: 3 }];

/**
 * Takes the content type from the path's ending, so a test names just paths and texts.
 */
const page = (files: Record<string, string>) =>
  Object.entries(files).map(([path, content]) => ({ path, content, contentType: canonicalArtifactContentType(path) }));

/**
 * The SQL handle in `stores` and the store share one database, so a row changed by SQL shows in
 * the next call of the store.
 */
async function published(files: Record<string, string> = { "index.html": "1", "a.css": "a" }) {
  const stores = await temporaryRuns();
  const { database, threadId, submit } = stores;
  const store = new WebArtifacts(database, new ArtifactFiles(database.dataDir));
  const artifact = await store.create({
    threadId,
    runId: submit().id,
    title: "Plan",
    visibility: "private",
    entryPath: "index.html",
    files: page(files),
    source: { threadId, dir: ".artifacts/plan" },
  });
  const { id, slug } = artifact;
  // Looks the slug up anew at each call, so without an argument it reads the revision that is
  // current by then. `artifact` stays as it was at version 1.
  const texts = async (revision?: string) => {
    const found = await store.readFiles(store.getBySlug(slug)!, { revision });
    return Object.fromEntries(found.map(({ path, content }) => [path, content]));
  };
  return { ...stores, store, artifact, id, slug, texts };
}

test("every publish is a revision under the same link, and all stay readable", async () => {
  const { store, artifact, id, slug, texts, threadId } = await published();
  expect(artifact).toMatchObject({ revisedAt: null, fileCount: 2, source: { threadId, dir: ".artifacts/plan" } });
  // `a.css` is not among the files given, so it can come only from version 1.
  const second = await store.replace({
    slug,
    files: page({ "index.html": "2" }),
    baseRevision: artifact.revision,
    preserveFiles: true,
    visibility: "public",
  });
  expect(second).toMatchObject({ publishedFiles: ["a.css", "index.html"], source: null, visibility: "public" });
  // Without `baseRevision` nothing is compared, and without `preserveFiles` the two earlier files
  // are gone from this version.
  const third = await store.replace({ slug, files: page({ "B.html": "B", "a.html": "a" }), entryPath: "a.html" });
  expect([await texts(artifact.revision), await texts(second!.revision), await texts()]).toEqual([
    { "index.html": "1", "a.css": "a" },
    { "index.html": "2", "a.css": "a" },
    { "B.html": "B", "a.html": "a" },
  ]);
  // Paths are ordered by character code, where "B" (66) comes before "a" (97).
  expect((await store.readFiles(third!)).map(({ path }) => path)).toEqual(["B.html", "a.html"]);
  expect(await store.readFiles(third!, { path: "a.html" })).toMatchObject([{ content: "a" }]);

  // Names version 2 as the current one although version 3 is, so the restore must be refused.
  const stale = { slug, revisionId: artifact.revision, baseRevision: second!.revision };
  expect(() => store.restore(stale)).toThrow("A newer version was published. Refresh before restoring.");
  const restored = store.restore({ ...stale, baseRevision: third!.revision });
  expect(await texts()).toEqual({ "index.html": "1", "a.css": "a" });
  // The lists are equal down to their storage keys: a restore points to the stored files again and
  // copies no bytes.
  expect(store.revision(id, restored)!.files).toEqual(store.revision(id, artifact.revision)!.files);
  // The entry path comes back with version 1, while the visibility stays as the second publish set
  // it.
  expect(store.getBySlug(slug)).toMatchObject({ revision: restored, entryPath: "index.html", visibility: "public" });
  expect(store.history(id)).toMatchObject([
    {
      version: 4,
      summary: "Restored version 1",
      parent_revision_id: third!.revision,
      restored_from_id: artifact.revision,
    },
    { version: 3, summary: "Updated artifact" },
    { version: 2 },
    { version: 1, summary: "Initial version", parent_revision_id: null, author: null },
  ]);
  // A revision's id finds nothing under another artifact's id.
  expect(store.revision(randomUUID(), restored)).toBeNull();
});

test("of two changes made from one revision the first wins", async () => {
  const { store, artifact, slug, texts } = await published();
  const change = (text: string) =>
    store.replace({ slug, files: page({ "index.html": text }), baseRevision: artifact.revision });
  // Both calls start before either has ended, and either may win. What counts is that one fails
  // and the page has the winner's text.
  const [one, other] = await Promise.allSettled([change("one"), change("other")]);
  expect([one, other].map(({ status }) => status).toSorted()).toEqual(["fulfilled", "rejected"]);
  expect(await texts()).toEqual({ "index.html": one.status === "fulfilled" ? "one" : "other" });
  await expect(change("late")).rejects.toThrow("The artifact changed. Read the latest version before publishing.");
  // The first version and the winner's: a refused change leaves no row.
  expect(store.history(artifact.id)).toHaveLength(2);
});

test("a run keeps, renews or removes the questions of an artifact, and never loses them", async () => {
  const { store, artifact, id, slug, sqlite, submit } = await published();
  const runId = submit().id;
  const update = { slug, files: page({ "index.html": "2" }) };
  const asking = await store.replace({ ...update, runId, feedback: { fields: FIELDS } });
  // Tied to `runId`, so that a later publish by this run is recorded as the answer to "f".
  sqlite
    .prepare(
      `INSERT INTO web_artifact_feedback (id, artifact_id, revision_id, response_json, summary, intent, status, run_id, created_at)
       VALUES ('f', ?, ?, '{}', 'More hats', 'revise', 'delivered', ?, '')`,
    )
    .run(id, asking!.revision, runId);
  // A run that says nothing about the questions is refused. The next call names no run, and the
  // questions carry over.
  await expect(store.replace({ ...update, runId })).rejects.toThrow("This artifact has feedback controls.");
  expect(store.revision(id, (await store.replace(update))!.revision)).toMatchObject({ feedback: { fields: FIELDS } });
  // An empty list is an explicit answer, so it passes and removes the questions. The feedback
  // given earlier stays on record.
  const without = await store.replace({ ...update, runId, feedback: { fields: [] } });
  expect(store.revision(id, without!.revision)).toMatchObject({ feedback: { fields: [] }, feedbackSubmissionId: "f" });
  expect(store.submissions(artifact.id)).toMatchObject([{ id: "f", summary: "More hats", intent: "revise" }]);
});

test("the library has every artifact that can be seen, the newest first", async () => {
  const { store, artifact, sqlite, slug, threadId, submit } = await published();
  const { id: runId } = submit();
  const given = { threadId, runId, visibility: "private", entryPath: "index.html" } as const;
  const newest = await store.create({ ...given, title: "Report", files: page({ "index.html": "" }) });
  // Both artifacts may be created within one millisecond. A fixed later year makes their order
  // certain.
  sqlite.prepare("UPDATE web_artifacts SET created_at = '2040' WHERE id = ?").run(newest.id);
  // Goes through the reply schema of the IPC call, so a row that does not fit it fails here.
  expect(artifacts["artifacts.list"].reply.parse(store.list())).toMatchObject([
    { title: "Report", fileCount: 1, thread: { id: threadId } },
    { title: "Plan", fileCount: 2 },
  ]);
  // Archiving hides the artifact from the list and stops new versions, but its history can still
  // be read.
  sqlite.prepare("UPDATE web_artifacts SET status = 'archived' WHERE id = ?").run(artifact.id);
  expect(store.list()).toMatchObject([{ id: newest.id }]);
  expect(await store.replace({ slug, files: page({ "index.html": "2" }) })).toBeNull();
  expect(store.history(artifact.id)).toHaveLength(1);
});
