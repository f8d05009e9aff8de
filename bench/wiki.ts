/*
 * Holds two benchmarks of the wiki: opening a page in a large wiki against a small one, and a
 * search without hits against plainly reading the stored texts. Both get their wikis from
 * wikiWith, which writes all pages in one commit and hands back a reader together with the
 * database below it. The writing is done before the rounds begin, and each wiki removes its own
 * folder when its scope ends.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { WikiEngine } from "#lib/wiki/engine/wiki-engine.ts";
import { quietLog } from "../src/controller/base/log.ts";
import { Database } from "../src/controller/storage/database.ts";
import { LocalWiki } from "../src/controller/wiki/local-wiki.ts";
import { PageIndex } from "../src/controller/wiki/page-index.ts";
import { WikiRepositories } from "../src/controller/wiki/wiki-repositories.ts";
import { WikiSpaces } from "../src/controller/wiki/wiki-spaces.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";

const FEW = 10;
const MANY = 5_000;
const ROUNDS = 41;

export const openWikiPage: Benchmark = {
  name: "opening one of 5,000 wiki pages, against one of ten",
  limit: 2,
  async run() {
    await using few = await wikiWith(FEW);
    await using many = await wikiWith(MANY);
    // Page 7 exists in both wikis, since the small one has pages 0 to 9.
    const open = ({ wiki }: typeof few) => timeOf(() => wiki.read({ path: pathOf(7) }));
    return await byTurns(ROUNDS, { floor: () => open(few), measured: () => open(many) });
  },
};

export const searchWiki: Benchmark = {
  name: "searching 5,000 wiki pages for a word that none has, against reading their texts",
  limit: 10,
  async run() {
    await using many = await wikiWith(MANY);
    // The floor loads the text of each page into memory, which is the least that a search without
    // an index over these texts would have to do.
    const texts = many.database.sqlite.prepare("SELECT search_text FROM wiki_pages");
    return await byTurns(ROUNDS, {
      floor: () => timeOf(() => texts.all()),
      // No page contains this word, so the search cannot end early with enough hits.
      measured: () => timeOf(() => many.wiki.search({ query: "nowhere" })),
    });
  },
};

/**
 * Spreads the pages over 20 sections: page 27 is section-7/page-27, and 5,000 pages make 250 in
 * each.
 */
const pathOf = (page: number) => `section-${page % 20}/page-${page}`;

async function wikiWith(count: number) {
  const folder = await mkdtemp(join(await realpath(tmpdir()), "tarnwick-bench-"));
  const database = await Database.open(join(folder, "controller"));
  const log = quietLog(undefined);
  const repositories = new WikiRepositories(database.dataDir);
  const spaces = new WikiSpaces({ index: new PageIndex(database), repositories, log });
  const space = (await new WikiEngine(spaces).getSpace({ create: true }))!;
  await spaces.commit(space, {
    baseRevision: spaces.head(space),
    message: "Write many pages",
    author: { name: "Ada", email: "ada@example.com" },
    index: "all",
    files: "all",
    mutate: async (files) => {
      for (let page = 0; page < count; page++) {
        const file = join(files, "pages", `${pathOf(page)}.md`);
        // Ten links on each page, whatever the size of the wiki, so that a page is about equally
        // long in both. The remainder keeps them on pages that exist: page 7 of ten links to 1
        // through 9 and then 0, page 7 of 5,000 to 21 through 30.
        const links = Array.from({ length: 10 }, (_, step) => `[[${pathOf((page * 3 + step) % count)}]]`);
        await mkdir(dirname(file), { recursive: true });
        await writeFile(
          file,
          `# Page ${page}\n\n${links.join(" ")}\n\n${"Some words that one may look for. ".repeat(120)}`,
        );
      }
    },
  });
  return {
    database,
    wiki: new LocalWiki(database, log),
    async [Symbol.asyncDispose]() {
      // The database closes first, because its files lie in the folder that is removed next.
      database.close();
      await rm(folder, { recursive: true });
    },
  };
}
