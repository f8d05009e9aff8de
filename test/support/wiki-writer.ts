// Changes the wiki as a controller does, on the data directory that it is given, and is killed in the middle of its
// second change. Where, a git command says, which the git on the PATH then ends it after, or a table of the database.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as sent } from "node:timers/promises";
import type { WikiActor } from "#lib/wiki/engine/types.ts";
import { Database } from "../../src/controller/storage/database.ts";
import { LocalWiki } from "../../src/controller/wiki/local-wiki.ts";

const [dataDir, killedAt, change] = process.argv.slice(2) as [string, string, "save" | "move"];
const actor: WikiActor = { userId: null, name: "Ada", email: "ada@example.com", source: "human" };

const database = await Database.open(dataDir);
const wiki = new LocalWiki(database, () => {});
const { space, pages } = await wiki.open();
const root = pages.some(({ path }) => path === "b") ? "b" : "a";
const latest = Math.max(0, ...pages.map(({ path }) => Number(path.slice(2))));

async function save(number: number): Promise<void> {
  const markdown = `Page ${number} of [[${root}]], after [[${root}/${Math.max(1, number - 1)}]]`;
  await wiki.save({ path: `${root}/${number}`, markdown, baseRevision: wiki.head(space!.id), actor });
}

await save(latest + 1);
process.send!(latest + 1);
await sent();

if (killedAt.startsWith("wiki_")) {
  database.sqlite.function("die", () => Number(process.kill(process.pid, "SIGKILL")));
  for (const write of ["INSERT", "UPDATE"])
    database.sqlite.exec(`CREATE TEMP TRIGGER on_${write} AFTER ${write} ON ${killedAt} BEGIN SELECT die(); END`);
} else writeFileSync(join(dataDir, "..", "killed-after"), killedAt);
if (change === "save") await save(latest + 2);
else {
  const to = root === "a" ? "b" : "a";
  await wiki.rename({ from: root, to, baseRevision: wiki.head(space!.id), actor });
}
process.exit();
