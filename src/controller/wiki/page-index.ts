/*
 * Keeps the SQLite side of the wiki: a row for each space, page and image, from which lists, links
 * and searches are answered without opening a repository. Rows of pages come in through `store`,
 * which also records the revision they reflect, while `setHead` moves a space's head separately.
 * Comparing the two in `state` shows whether the index is behind. Lists are stored as JSON in
 * columns ending in "_json", and most reads pass through `#pages`, which turns them back into
 * lists. Searches first take light rows, and load full results only for the pages that were
 * chosen.
 */
import { randomUUID } from "node:crypto";
import type { WikiAsset, WikiPageRow, WikiPageSummary, WikiSpace } from "#ipc/wiki.ts";
import type { WikiListItem, WikiSpaceValues } from "#lib/wiki/engine/types.ts";
import type { WikiIndexRow } from "#lib/wiki/index-rows.ts";
import type { WikiPageIdentity } from "#lib/wiki/links.ts";
import { wikiAncestorPaths, wikiParentPath } from "#lib/wiki/paths.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import type { Connection } from "../storage/connection.ts";
import type { Database } from "../storage/database.ts";

const SPACE = "id, name, slug, owner_kind, project_id, can_edit_policy, created_at, updated_at";
/**
 * Queries that use these columns must call the table "page". The prefix matters in joins, since
 * json_each has columns named id and path too, and spaces have an id and a time of change.
 */
const ITEM = `
  page.id, page.path, page.title, aliases_json, tags_json, excerpt, page.updated_at, source_commit,
  outgoing_links_json, broken_links_json`;
const ROW = `${ITEM}, page.space_id, size_bytes, freshness_date, archived_at, page.created_at`;
/**
 * Rows stored together share one time, so the path is needed to give them a fixed order.
 */
const NEWEST_FIRST = "page.updated_at DESC, page.path";
/** The pages right below one. "0" is the character after "/". */
const isChildOf = (path: string) => `
  child.path > ${path} || '/' AND child.path < ${path} || '0' AND instr(substr(child.path, length(${path}) + 2), '/') = 0`;
/**
 * Counts direct children only. Below "docs", both "docs/notes" and "docs/a/b" lie between "docs/"
 * and "docs0". Cut from character 4 + 2 = 6 on, they leave "notes", which counts, and "a/b", whose
 * slash rules it out.
 */
const CHILD_COUNT = `
  (SELECT count(*) FROM wiki_pages child WHERE child.space_id = page.space_id AND ${isChildOf("page.path")})
  AS childCount`;

/** Where a space stands, and what its index reflects. */
export type SpaceState = { head: string | null; indexedRevision: string | null; projectId: string | null };

export type ListedSpace = Omit<WikiSpace, "created_at">;

/**
 * The fields that are functions do their work when called, so a filter should try the plain fields
 * first.
 */
export type SearchedPage = {
  id: string;
  path: string;
  title: string;
  excerpt: string;
  isBroken: boolean;
  aliases: () => string[];
  tags: () => string[];
  text: () => string;
};
/**
 * The row as SQLite gives it, with lists still as JSON text and the comparison as 0 or 1.
 */
type StoredSearchedPage = Pick<SearchedPage, "id" | "path" | "title" | "excerpt"> & {
  aliases_json: string;
  tags_json: string;
  isBroken: 0 | 1;
};

export type WikiSearchResult = WikiListItem & Pick<WikiSpace, "owner_kind" | "project_id"> & { space_name: string };

/** The wiki's spaces, and what is known of their pages and images without reading these. */
export class PageIndex {
  /**
   * Needed beside the connection for its transactions.
   */
  readonly #database: Database;
  readonly #sqlite: Connection;

  constructor(database: Database) {
    this.#database = database;
    this.#sqlite = database.sqlite;
  }

  projectName(projectId: string): string | undefined {
    return this.#sqlite.prepare("SELECT name FROM projects WHERE id = ?").get(projectId)?.["name"] as
      | string
      | undefined;
  }

  /**
   * The shared space has no project, so null is bound for it. The comparison must be IS, because
   * "= NULL" is true for no row.
   */
  findSpace(scope: WikiScope): WikiSpace | null {
    const projectId = scope.kind === "project" ? scope.projectId : null;
    const space = this.#sqlite.prepare(`SELECT ${SPACE} FROM wiki_spaces WHERE project_id IS ?`).get(projectId);
    return (space as WikiSpace | undefined) ?? null;
  }

  /**
   * A row that clashes with a unique one is skipped without an error, and nothing is returned.
   * Callers get the stored space and its id from `findSpace`.
   */
  insertSpace(values: WikiSpaceValues): void {
    this.#sqlite
      .prepare(
        `INSERT OR IGNORE INTO wiki_spaces (id, owner_kind, project_id, name, slug, created_at, updated_at)
         VALUES (:id, :owner_kind, :project_id, :name, :slug, :now, :now)`,
      )
      .run({ ...values, id: randomUUID(), now: now() });
  }

  /** The one that all projects share first, then those of projects by name. */
  listSpaces(): ListedSpace[] {
    return this.#sqlite
      .prepare(
        `SELECT id, name, slug, owner_kind, project_id, can_edit_policy, updated_at FROM wiki_spaces
         ORDER BY owner_kind, name`,
      )
      .all() as ListedSpace[];
  }

  state(spaceId: string): SpaceState {
    const state = this.#sqlite
      .prepare(
        "SELECT head, indexed_revision AS indexedRevision, project_id AS projectId FROM wiki_spaces WHERE id = ?",
      )
      .get(spaceId);
    // An unknown space looks like one that has neither a head nor an index, so callers get nulls
    // and no error.
    return (state as SpaceState | undefined) ?? { head: null, indexedRevision: null, projectId: null };
  }

  /**
   * Leaves the indexed revision alone, so the index counts as behind until `store` or `setIndexed`
   * is given the same revision.
   */
  setHead(spaceId: string, head: string): void {
    this.#sqlite.prepare("UPDATE wiki_spaces SET head = ?, updated_at = ? WHERE id = ?").run(head, now(), spaceId);
  }

  setIndexed(spaceId: string, revision: string): void {
    this.#sqlite
      .prepare("UPDATE wiki_spaces SET indexed_revision = ?, updated_at = ? WHERE id = ?")
      .run(revision, now(), spaceId);
  }

  /** Takes in the rows of a revision. With `whole`, these are all pages, and the others leave the index. */
  store(
    spaceId: string,
    { revision, rows, whole }: { revision: string; rows: readonly WikiIndexRow[]; whole: boolean },
  ): void {
    // Removals, new rows and the indexed revision take effect together, so a failure midway cannot
    // mark a revision as indexed with only some of its pages.
    this.#database.transaction(() => {
      // The paths travel as one JSON value, however many there are. With no rows the list is
      // empty, NOT IN holds for each page, and the space's index is cleared.
      if (whole)
        this.#sqlite
          .prepare("DELETE FROM wiki_pages WHERE space_id = ? AND path NOT IN (SELECT value FROM json_each(?))")
          .run(spaceId, JSON.stringify(rows.map(({ path }) => path)));
      // A known path keeps its id and its time of creation, as the update sets neither. The time
      // of change stays too if title, aliases, tags, size and text are the same; bare names there
      // mean the old values, and IS treats two nulls as equal. A page whose broken link now leads
      // somewhere therefore gets new links but does not move up in the lists.
      const insert = this.#sqlite.prepare(`
        INSERT INTO wiki_pages (
          id, space_id, path, title, aliases_json, tags_json, excerpt, search_text, size_bytes,
          outgoing_links_json, broken_links_json, source_commit, freshness_date, created_at, updated_at
        ) VALUES (
          :id, :space_id, :path, :title, :aliases, :tags, :excerpt, :search_text, :size_bytes,
          :outgoing_links, :broken_links, :revision, :freshness_date, :now, :now
        )
        ON CONFLICT (space_id, path) DO UPDATE SET
          title = excluded.title, aliases_json = excluded.aliases_json, tags_json = excluded.tags_json,
          excerpt = excluded.excerpt, search_text = excluded.search_text, size_bytes = excluded.size_bytes,
          outgoing_links_json = excluded.outgoing_links_json, broken_links_json = excluded.broken_links_json,
          source_commit = excluded.source_commit, freshness_date = excluded.freshness_date, archived_at = NULL,
          updated_at = iif(
            (title, aliases_json, tags_json, size_bytes, search_text)
              IS (excluded.title, excluded.aliases_json, excluded.tags_json, excluded.size_bytes, excluded.search_text),
            updated_at, excluded.updated_at)`);
      // Taken once, so that all rows of this call get the same time.
      const time = now();
      // The four lists are taken out of the row because SQLite can't bind arrays; they go in as
      // JSON under the names the statement uses. The new id counts only if the path is new.
      for (const { aliases, tags, outgoing_links, broken_links, ...row } of rows)
        insert.run({
          ...row,
          id: randomUUID(),
          space_id: spaceId,
          aliases: JSON.stringify(aliases),
          tags: JSON.stringify(tags),
          outgoing_links: JSON.stringify(outgoing_links),
          broken_links: JSON.stringify(broken_links),
          revision,
          now: time,
        });
      // Comes last and inside the transaction, after the rows it vouches for.
      this.setIndexed(spaceId, revision);
    });
  }

  identities(spaceId: string): WikiPageIdentity[] {
    return this.#pages("SELECT path, title, aliases_json FROM wiki_pages WHERE space_id = :spaceId", { spaceId });
  }

  pageIdentity(spaceId: string, path: string): WikiPageIdentity | undefined {
    const [identity] = this.#pages<WikiPageIdentity>(
      "SELECT path, title, aliases_json FROM wiki_pages WHERE space_id = :spaceId AND path = :path",
      { spaceId, path },
    );
    return identity;
  }

  /**
   * Comparing with '[]' is enough, because `store` writes an empty list in exactly this form.
   */
  withBrokenLinks(spaceId: string): Pick<WikiPageRow, "path" | "broken_links">[] {
    return this.#pages(
      "SELECT path, broken_links_json FROM wiki_pages WHERE space_id = :spaceId AND broken_links_json <> '[]'",
      { spaceId },
    );
  }

  pageRow(spaceId: string, path: string): WikiPageRow | undefined {
    const [row] = this.#pages<WikiPageRow>(
      `SELECT ${ROW} FROM wiki_pages page WHERE space_id = :spaceId AND path = :path`,
      { spaceId, path },
    );
    return row;
  }

  /** The latest changed first. */
  listPages(spaceId: string): WikiListItem[] {
    return this.#pages(`SELECT ${ITEM} FROM wiki_pages page WHERE space_id = :spaceId ORDER BY ${NEWEST_FIRST}`, {
      spaceId,
    });
  }

  family(spaceId: string, path: string): { ancestors: WikiPageSummary[]; children: WikiPageSummary[] } {
    // The condition becomes part of the SQL, so it must come from the code here; a path goes in
    // only as the bound value. The parent's path is not stored but worked out from the page's own.
    const summaries = (condition: string, value: string) =>
      this.#pages<Omit<WikiPageSummary, "parentPath">>(
        `SELECT ${ITEM}, ${CHILD_COUNT} FROM wiki_pages page WHERE space_id = :spaceId AND ${condition}`,
        { spaceId, value },
      ).map((page) => ({ ...page, parentPath: wikiParentPath(page.path) }));
    // Each ancestor's path begins with that of the one above it, so ordering by length puts the
    // topmost first. For the children, the condition made for the inner "child" table is applied
    // to "page" itself. They are sorted by title with numbers by value, so "Step 2" comes before
    // "Step 10".
    return {
      ancestors: summaries(
        "path IN (SELECT value FROM json_each(:value)) ORDER BY length(path)",
        JSON.stringify(wikiAncestorPaths(path)),
      ),
      children: summaries(isChildOf(":value").replaceAll("child.", "page."), path).sort((one, other) =>
        one.title.localeCompare(other.title, undefined, { numeric: true }),
      ),
    };
  }

  /**
   * Searches the stored JSON as text. The closing quote keeps "docs/a" from matching "docs/a/b",
   * and the comma requires another key after the path in each stored link. If path became the last
   * key, nothing would be found. A page that links here twice is still listed once.
   */
  backlinks(spaceId: string, path: string): { path: string; title: string }[] {
    return this.#sqlite
      .prepare(
        // The plus keeps SQLite from reading the pages in this order, with all their texts.
        `SELECT path, title FROM wiki_pages page
         WHERE space_id = ? AND instr(outgoing_links_json, ?) ORDER BY +${NEWEST_FIRST}`,
      )
      .all(spaceId, `"path":${JSON.stringify(path)},`) as { path: string; title: string }[];
  }

  /**
   * Paths without a stored image are simply absent from the answer, and the order of the rows is
   * not fixed.
   */
  assets(spaceId: string, paths: readonly string[]): Pick<WikiAsset, "id" | "path" | "mime_type">[] {
    return this.#sqlite
      .prepare(
        `SELECT id, path, mime_type FROM wiki_assets
         WHERE space_id = ? AND path IN (SELECT value FROM json_each(?))`,
      )
      .all(spaceId, JSON.stringify(paths)) as Pick<WikiAsset, "id" | "path" | "mime_type">[];
  }

  /**
   * RETURNING hands back the finished row, with the id and time that were added here.
   */
  insertAsset(asset: Omit<WikiAsset, "id" | "created_at">): WikiAsset {
    return this.#sqlite
      .prepare(
        `INSERT INTO wiki_assets (id, space_id, path, mime_type, size_bytes, source_commit, created_at)
         VALUES (:id, :space_id, :path, :mime_type, :size_bytes, :source_commit, :now) RETURNING *`,
      )
      .get({ ...asset, id: randomUUID(), now: now() }) as WikiAsset;
  }

  /** Every page of these spaces, the latest changed first. What most searches do not look at is read when it is asked for. */
  searchedPages(spaceIds: readonly string[]): SearchedPage[] {
    // Prepared once and run only for pages whose text a filter asks for.
    const textOf = this.#sqlite.prepare("SELECT search_text FROM wiki_pages WHERE id = ?");
    const rows = this.#sqlite
      .prepare(
        `SELECT id, path, title, aliases_json, tags_json, excerpt, broken_links_json <> '[]' AS isBroken
         FROM wiki_pages page WHERE space_id IN (SELECT value FROM json_each(?)) ORDER BY ${NEWEST_FIRST}`,
      )
      .all(JSON.stringify(spaceIds)) as StoredSearchedPage[];
    // Nothing is parsed here, and each later call parses afresh. A page may leave the index while
    // a search pauses between pages; its text then reads as empty.
    return rows.map(({ aliases_json, tags_json, isBroken, ...page }) => ({
      ...page,
      isBroken: isBroken === 1,
      aliases: () => JSON.parse(aliases_json),
      tags: () => JSON.parse(tags_json),
      text: () => (textOf.get(page.id)?.["search_text"] as string | undefined) ?? "",
    }));
  }

  /** The paths to which any page of these spaces links. */
  linkedPaths(spaceIds: readonly string[]): Set<string> {
    // Unpacks the stored links into a row for each, of which only the distinct paths are kept.
    const rows = this.#sqlite
      .prepare(
        `SELECT DISTINCT link.value ->> 'path' AS path FROM wiki_pages, json_each(outgoing_links_json) link
         WHERE space_id IN (SELECT value FROM json_each(?))`,
      )
      .all(JSON.stringify(spaceIds));
    return new Set(rows.map(({ path }) => path as string));
  }

  /** The pages with these ids, in their order. */
  searchResults(ids: readonly string[]): WikiSearchResult[] {
    // The key is the position in the given list, so the caller's order survives the join. An id
    // whose page is gone drops out, and the result is shorter.
    return this.#pages(
      `SELECT ${ITEM}, name AS space_name, owner_kind, project_id
       FROM json_each(:ids) wanted JOIN wiki_pages page ON page.id = wanted.value
       JOIN wiki_spaces space ON space.id = page.space_id ORDER BY wanted.key`,
      { ids: JSON.stringify(ids) },
    );
  }

  /**
   * The type is only asserted, so the columns chosen in the SQL must fit it once "_json" is
   * removed from their names.
   */
  #pages<Page>(sql: string, values: Record<string, string>): Page[] {
    return this.#sqlite.prepare(sql).all(values).map(withLists) as Page[];
  }
}

/** The columns that hold JSON, as the lists that they are. */
function withLists(row: object): object {
  // For example, aliases_json with the text '["steps"]' becomes aliases with the list ["steps"];
  // other columns pass unchanged.
  const entries = Object.entries(row).map(([name, value]) =>
    name.endsWith("_json") ? [name.slice(0, -"_json".length), JSON.parse(value)] : [name, value],
  );
  return Object.fromEntries(entries);
}

/**
 * Always in UTC and in one format, so sorting these texts sorts by time.
 */
function now(): string {
  return new Date().toISOString();
}
