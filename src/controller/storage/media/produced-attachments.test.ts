/*
 * Checks what is listed as made by runs, both run by run and page by page for a thread, against a
 * temporary database. The helpers write rows with plain SQL, so that a test can give them odd
 * kinds and meta, and read the answers through the reply schemas of `artifacts`, so that a reply
 * the schema refuses fails as well. Rows written by the helpers share one time, which leaves their
 * order to the tie-breakers of the queries.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { artifacts } from "#ipc/artifacts.ts";
import { temporaryRuns } from "#test/runs.ts";
import { WebArtifacts } from "../../artifacts/web-artifacts.ts";
import { ArtifactFiles } from "./artifact-files.ts";
import { ProducedAttachments } from "./produced-attachments.ts";

const NOON = "2026-03-01T12:00:00.000Z";

async function thread() {
  const stores = await temporaryRuns();
  const { database, sqlite, threadId } = stores;
  const produced = new ProducedAttachments(database);
  // The id serves as the storage key too. No file is written, because listing reads rows only.
  const keep = (runId: string, kind: string, meta: object = {}) => {
    const id = randomUUID();
    sqlite
      .prepare("INSERT INTO artifacts VALUES (?, ?, ?, ?, ?, 'image/png', 4, ?, ?)")
      .run(id, threadId, runId, kind, id, JSON.stringify(meta), NOON);
    return id;
  };
  // Writes the page's own row and no revision, so only its `run_id` ties it to the run.
  const publish = (runId: string, title: string, visibility: string) => {
    const id = randomUUID();
    sqlite
      .prepare(
        `INSERT INTO web_artifacts (id, slug, thread_id, run_id, title, visibility, entry_path, revision_id, created_at)
         VALUES (?, ?, ?, ?, ?, ?, 'index.html', 'r', ?)`,
      )
      .run(id, randomUUID(), threadId, runId, title, visibility, NOON);
    return id;
  };
  return {
    ...stores,
    keep,
    publish,
    /** As a window takes them. */
    forRun: (runId: string) => artifacts["runs.producedAttachments"].reply.parse(produced.forRuns([runId]))[runId]!,
    page: (cursor?: string, limit = 20) =>
      artifacts["runs.threadAttachments"].reply.parse(produced.ofThread({ threadId, cursor, limit })),
  };
}

// Six rows go in and four come out: the revoked page and the poster are left out. Media come
// before the page, as their times are equal.
test("a run lists what it made with all that is told of it, and a failed capture with its reason", async () => {
  const { submit, keep, publish, forRun } = await thread();
  const { id } = submit();
  publish(id, "Plan", "private");
  publish(id, "Withdrawn", "revoked");
  // Only the first check survives: "yes" is no boolean, and 7 is no object.
  const checks = [{ ok: true, label: "Saved" }, { ok: "yes", label: "Sent" }, 7];
  // The segment is cut from 3,000 to 2,000 characters, the blank summary becomes null, and
  // captions that are no list are dropped without failing the row.
  const shot = keep(id, "screenshot", { segment: "x".repeat(3_000), summary: " ", checks, captions: "none" });
  keep(id, "poster");
  // An address outside `/api/artifacts/`, a negative length and a text in place of a boolean each
  // fall back to their default.
  keep(id, "video", { posterUrl: "https://elsewhere.test/a.png", durationMs: -1, narrated: "yes" });
  // A blank `error` counts as missing, so the reason comes from `renderError`.
  keep(id, "screenshot", { outcome: "failed", error: " ", renderError: "No page" });
  expect(forRun(id)).toMatchObject([
    { id: shot, url: `/api/artifacts/${shot}`, segment: "x".repeat(2_000), summary: null, checks: [checks[0]] },
    { kind: "video", posterUrl: null, durationMs: null, narrated: false, failed: false },
    { failed: true, error: "No page" },
    { kind: "web_artifact", title: "Plan", contentType: "text/html", sizeBytes: null },
  ]);
});

test("the newest of very many stay listed", async () => {
  const { submit, keep, forRun } = await thread();
  const { id } = submit();
  // One more than the 500 that a run may list, so exactly the oldest has to go.
  const ids = Array.from({ length: 501 }, () => keep(id, "screenshot"));
  expect(forRun(id).map((item) => item.id)).toEqual(ids.slice(1));
});

test("a thread is read page by page, without side talks, child runs and failed captures", async () => {
  const { sqlite, submit, keep, page } = await thread();
  const [first, second, third, aside, child] = Array.from({ length: 5 }, () => submit().id) as [string, ...string[]];
  // With equal times only the id orders the runs, so the cursor must compare both or it would skip
  // or repeat runs.
  sqlite.prepare("UPDATE runs SET submitted_at = ?").run(NOON);
  sqlite.prepare("UPDATE runs SET bot_slug = 'db-browser-ask' WHERE id = ?").run(aside!);
  sqlite.prepare("UPDATE runs SET parent_run_id = ? WHERE id = ?").run(first, child!);
  // Three runs hold a picture, but only that of `first` may be listed and counted.
  for (const id of [first, aside!, child!]) keep(id, "screenshot");
  keep(first, "screenshot", { renderStatus: "failed" });

  // Three runs remain at two a page: the first page has a cursor, the second ends with null.
  const start = page("", 2);
  const end = page(start.nextCursor!, 2);
  expect([start.groups.length, end.groups.length, end.nextCursor]).toEqual([2, 1, null]);
  const groups = [...start.groups, ...end.groups];
  // Runs that made nothing still have their group.
  expect(groups.map(({ runId }) => runId)).toEqual([first, second, third].sort());
  expect(groups.flatMap(({ items }) => items)).toHaveLength(1);
  // The total covers the whole thread, so it is the same on both pages.
  expect([start.totalCount, end.totalCount]).toEqual([1, 1]);
  expect(() => page("nonsense")).toThrow("Invalid attachments cursor.");
});

test("a page is listed with each run that revised it, and counts once", async () => {
  const { database, publish, page, sqlite, submit } = await thread();
  // The first run publishes the page and the second revises it twice, so a join without grouping
  // would list it twice for the second.
  const runIds = [submit().id, submit().id];
  const id = publish(runIds[0]!, "Plan", "private");
  const { slug } = sqlite.prepare("SELECT slug FROM web_artifacts WHERE id = ?").get(id) as { slug: string };
  const webArtifacts = new WebArtifacts(database, new ArtifactFiles(database.dataDir));
  for (const content of ["2", "3"])
    await webArtifacts.replace({
      slug,
      runId: runIds[1],
      files: [{ path: "index.html", content, contentType: "text/html" }],
    });
  const { groups, totalCount } = page();
  const listed = new Map(groups.map(({ runId, items }) => [runId, items.map((item) => item.id)]));
  expect([totalCount, ...runIds.map((runId) => listed.get(runId))]).toEqual([1, [id], [id]]);
});
