// Publishes one artifact again and again on the data directory that it is given, until it is killed. It tells each
// version that was published. Every file of a version holds its number.
import { setImmediate as sent } from "node:timers/promises";
import { WebArtifacts } from "../../src/controller/artifacts/web-artifacts.ts";
import { Database } from "../../src/controller/storage/database.ts";
import { ArtifactFiles } from "../../src/controller/storage/media/artifact-files.ts";

const FILES = 20;

process.on("disconnect", () => process.exit());

const database = await Database.open(process.argv[2]!);
database.sqlite.exec(`
  INSERT OR IGNORE INTO projects (id, name, slug, created_at) VALUES ('p', '', 'p', '');
  INSERT OR IGNORE INTO threads (id, project_id, title, created_at, updated_at)
    VALUES ('00000000-0000-0000-0000-000000000001', 'p', '', '', '');
  INSERT OR IGNORE INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at)
    VALUES ('r', '00000000-0000-0000-0000-000000000001', '', '{}', 'running', '', '');
`);
const store = new WebArtifacts(database, new ArtifactFiles(database.dataDir));

const filesOf = (version: number) =>
  Array.from({ length: FILES }, (_, file) => ({
    path: file === 0 ? "index.html" : `parts/${file}.html`,
    content: `${version}`,
    contentType: "text/html",
  }));

const { slug } =
  store.list()[0] ??
  (await store.create({
    threadId: "00000000-0000-0000-0000-000000000001",
    runId: "r",
    title: "Plan",
    visibility: "private",
    entryPath: "index.html",
    files: filesOf(1),
  }));
for (;;) {
  const { version } = store.history(store.getBySlug(slug)!.id)[0]!;
  process.send!(version);
  await sent();
  await store.replace({ slug, files: filesOf(version + 1) });
}
