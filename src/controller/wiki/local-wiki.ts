import type { WikiIndex } from "#ipc/wiki.ts";
import type { Log } from "#lib/log.ts";
import type { WikiRevision } from "#lib/wiki/engine/types.ts";
import { WikiEngine } from "#lib/wiki/engine/wiki-engine.ts";
import { pageFilePath } from "#lib/wiki/paths.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import type { Database } from "../storage/database.ts";
import type { ListedSpace, WikiSearchResult } from "./page-index.ts";
import { PageIndex } from "./page-index.ts";
import type { WikiSearch } from "./page-search.ts";
import { pageFilter, searchPages } from "./page-search.ts";
import { WikiRepositories } from "./wiki-repositories.ts";
import { WikiSpaces } from "./wiki-spaces.ts";

/** The wiki of this device: a repository for each space holds the pages, and the database an index of them. */
export class LocalWiki extends WikiEngine {
  readonly #index: PageIndex;
  readonly #spaces: WikiSpaces;

  constructor(database: Database, log: Log) {
    const index = new PageIndex(database);
    const spaces = new WikiSpaces({ index, repositories: new WikiRepositories(database.dataDir), log });
    super(spaces);
    this.#index = index;
    this.#spaces = spaces;
  }

  head(spaceId: string): WikiRevision | null {
    return this.#index.state(spaceId).head;
  }

  listSpaces(): ListedSpace[] {
    return this.#index.listSpaces();
  }

  /** The scope's space, made when there is none yet, with its pages and all other spaces. */
  async open(scope?: WikiScope): Promise<WikiIndex> {
    const space = await this.getSpace({ scope, create: true });
    const pages = await this.listPages(scope);
    return {
      space: space && { ...space, head: this.head(space.id) },
      spaces: this.listSpaces(),
      pages,
    };
  }

  /** A page's text as it was at a revision, or null when it was not there. */
  async readVersion({ scope, path, revision }: { scope: WikiScope; path: string; revision: WikiRevision }) {
    const space = await this.getSpace({ scope });
    return space && this.#spaces.readFile(space, revision, pageFilePath(path));
  }

  /** The latest changed pages that have all that is asked for. */
  async search(search: WikiSearch): Promise<WikiSearchResult[]> {
    const { scope } = search;
    const spaces = scope ? [await this.getSpace({ scope })] : this.listSpaces();
    const filter = pageFilter(search);
    const ids = spaces.flatMap((space) => space?.id ?? []);
    for (const id of ids) await this.#spaces.ensureIndexed(id);
    return searchPages(this.#index, ids, { search, filter });
  }
}
