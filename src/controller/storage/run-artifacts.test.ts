/*
 * Checks how artifacts and recaps are stored and read back, on a temporary database with one
 * thread and three runs. The tests go through RunArtifacts only, and write a raw recap payload
 * with upsert where saveRecap would refuse it.
 */
import { expect, test } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { RECAP, RunArtifacts } from "./run-artifacts.ts";

async function fixture() {
  const database = await temporaryDatabase();
  // Runs 'a' and 'b' share a submission time, so the rowid decides: 'a' was inserted later and
  // counts as newer. 'failed' is the latest of all, but its status keeps it out of the history.
  database.sqlite.exec(`
    INSERT INTO projects (id, name, slug, created_at) VALUES ('p', '', '', '');
    INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', 'p', '', '', '');
    INSERT INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at) VALUES
      ('b', 't', '', '{}', 'done', '', '1'),
      ('a', 't', '', '{}', 'done', '', '1'),
      ('failed', 't', '', '{}', 'error', '', '2');
  `);
  return new RunArtifacts(database);
}

test("a run has one artifact of each kind", async () => {
  const artifacts = await fixture();
  artifacts.upsert("a", "review", { old: true });
  artifacts.upsert("a", "review", ["new"]);
  artifacts.upsert("a", "fix", null);
  artifacts.upsert("a", "other", 1);
  const updatedAt = expect.stringMatching(/Z$/);
  // Run 'b' has no artifacts and is absent rather than mapped to an empty list; 'other' was not
  // asked for.
  expect(artifacts.forRuns(["a", "b"], ["review", "fix"])).toEqual(
    new Map([
      [
        "a",
        [
          { kind: "fix", payload: null, updatedAt },
          { kind: "review", payload: ["new"], updatedAt },
        ],
      ],
    ]),
  );
  expect(artifacts.forRuns(["a"], [])).toEqual(new Map());
  expect(artifacts.forRuns([], ["review"])).toEqual(new Map());
});

test("of two recaps of a run the one with the later number stays", async () => {
  const artifacts = await fixture();
  expect([1, 2, 3].map(() => artifacts.reserveRecapRevision("a"))).toEqual([1, 2, 3]);
  expect(artifacts.saveRecap("a", " Third\n", 3)).toBe("saved");
  const saved = artifacts.latestRecap("t");
  expect(saved).toEqual({ runId: "a", text: "Third", revision: 3, savedAt: expect.any(String) });
  expect(artifacts.saveRecap("a", "Second", 2)).toBe("stale");
  // A number already used is stale with another text, while the same text, compared after
  // trimming, counts as saved without a write. That is why savedAt is unchanged below.
  expect(artifacts.saveRecap("a", "Another third", 3)).toBe("stale");
  expect(artifacts.saveRecap("a", " Third\n", 3)).toBe("saved");
  expect(artifacts.latestRecap("t")).toEqual(saved);
  expect(artifacts.saveRecap("a", "😀".repeat(1_800), 4)).toBe("saved");
  // Parsing throws before the transaction begins, so revision 4 stays stored.
  for (const text of [" ", "😀".repeat(1_801)]) expect(() => artifacts.saveRecap("a", text, 5)).toThrow();
});

test("a thread's recaps are those of its finished runs, the newest first", async () => {
  const artifacts = await fixture();
  expect(artifacts.latestRecap("t")).toBeNull();
  for (const run of ["a", "b", "failed"]) artifacts.saveRecap(run, run, 1);
  expect(artifacts.recapHistory("t").map(({ text }) => text)).toEqual(["a", "b"]);
  expect(artifacts.recapHistory("t", 1)).toHaveLength(1);
  // Lacking savedAt, this payload fails the schema. The history skips it, and saveRecap treats it
  // as no recap, so number 1 is accepted again.
  artifacts.upsert("a", RECAP, { text: "" });
  expect(artifacts.latestRecap("t")?.text).toBe("b");
  expect(artifacts.saveRecap("a", "Mended", 1)).toBe("saved");
});
