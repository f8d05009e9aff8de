/*
 * Stops a publish midway, once by killing the process and once by filling the disk, and checks
 * what is left in the database and on the disk. Both tests judge the result the same way:
 * textsOf() reads each revision back through the store, and storedIn() counts the files that lie
 * on the disk. The two must agree at 20 files for each revision. That rules out a revision that
 * lacks files as well as files that belong to no revision.
 */
import { fork } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { globSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { describeWith } from "#test/machine.ts";
import { smallDisk } from "#test/small-disk.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { Database } from "../storage/database.ts";
import { ArtifactFiles } from "../storage/media/artifact-files.ts";
import { WebArtifacts } from "./web-artifacts.ts";

const publisher = join(import.meta.dirname, "../../../test/support/artifact-publisher.ts");
const KILLS = 8;
const MOST_STEPS = 60;

/** The text that the files of each revision hold, from the first on. All files of a revision have to hold the same. */
async function textsOf(store: WebArtifacts, slug: string): Promise<string[]> {
  const artifact = store.getBySlug(slug)!;
  const texts = store.history(artifact.id).map(async ({ id }) => {
    const files = await store.readFiles(artifact, { revision: id });
    // The set folds equal contents into one, so a revision with files from two publishes would
    // leave something in `others`. The count is checked too, because missing files would not show
    // in the set.
    const [text, ...others] = new Set(files.map(({ content }) => content));
    expect([text, others, files.length]).toEqual([expect.any(String), [], 20]);
    return text!;
  });
  // The history comes newest first, hence the reversal.
  return (await Promise.all(texts)).toReversed();
}

const storedIn = (dataDir: string) => globSync("artifacts/**/*.html", { cwd: dataDir }).length;

test("a controller that is killed while it publishes leaves the revision before or the one after, and nothing else", async () => {
  const dataDir = join(await temporaryFolder(), "controller");
  // The child's messages move this on, and it carries over from one kill to the next.
  let published = 0;
  for (let kill = 0; kill < KILLS; kill++) {
    // By default a forked process takes over the Node flags of its parent. The empty list prevents
    // that.
    const child = fork(publisher, [dataDir], { execArgv: [] });
    onTestFinished(() => void child.kill("SIGKILL"));
    const last = published + randomInt(1, 4);
    child.on("message", (version: number) => {
      published = version;
      // The random delay lets the kill land at different points of the publish that follows.
      if (version >= last) setTimeout(() => child.kill("SIGKILL"), Math.random() * 20);
    });
    // A child that ended by itself would give an exit code here instead of the signal.
    expect(await once(child, "exit")).toEqual([null, "SIGKILL"]);
    const database = await Database.open(dataDir);
    const store = new WebArtifacts(database, new ArtifactFiles(dataDir));
    await store.reconcile();
    const texts = await textsOf(store, store.list()[0]!.slug);
    database.close();
    expect(storedIn(dataDir)).toBe(texts.length * 20);
    // The kill can fall between the commit and the message about it. With 3 reported, 3 or 4
    // revisions may be stored.
    expect([published, published + 1]).toContain(texts.length);
    expect(texts).toEqual(texts.map((_, index) => `${index + 1}`));
  }
});

describeWith("the right to mount a disk", "a full disk", () => {
  test("wherever a publish runs out of room, the artifact stays as it was and nothing is left behind", async () => {
    const disk = await smallDisk();
    const database = await Database.open(join(disk.folder, "controller"));
    onTestFinished(() => database.close());
    database.sqlite.exec(`
      INSERT INTO projects (id, name, slug, created_at) VALUES ('p', '', 'p', '');
      INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', 'p', '', '', '');
      INSERT INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at)
        VALUES ('r', 't', '', '{}', 'running', '', '');
    `);
    const store = new WebArtifacts(database, new ArtifactFiles(database.dataDir));
    const filesOf = (text: string) =>
      Array.from({ length: 20 }, (_, file) => ({
        path: file === 0 ? "index.html" : `parts/${file}.html`,
        content: text.repeat(5_000),
        contentType: "text/html",
      }));
    const first = { threadId: "t", runId: "r", title: "Plan", visibility: "private", entryPath: "index.html" } as const;
    const { slug } = await store.create({ ...first, files: filesOf("1") });

    const outcomes: string[] = [];
    while (outcomes.at(-1) !== "published" && outcomes.length < MOST_STEPS) {
      // The log of changes has room that it uses again.
      database.sqlite.exec("PRAGMA wal_checkpoint(TRUNCATE)");
      // The argument grows by 12,288 with each attempt: 0, 12,288, 24,576 and so on, until a
      // publish gets through or MOST_STEPS ends the loop.
      disk.fill(outcomes.length * 12_288);
      const outcome = await store.replace({ slug, files: filesOf("2") }).then(
        () => "published",
        (error) => sentenceOf(error, ""),
      );
      disk.free();
      outcomes.push(outcome);
      const texts = outcome === "published" ? ["1", "2"] : ["1"];
      expect((await textsOf(store, slug)).map((text) => text[0])).toEqual(texts);
      expect(storedIn(database.dataDir)).toBe(texts.length * 20);
    }
    // More than three outcomes, the last of them a success, mean that at least three attempts
    // failed first.
    expect(outcomes.length).toBeGreaterThan(3);
    expect(new Set(outcomes)).toEqual(new Set(["The disk is full. Free some space, then try again.", "published"]));
  });
});
