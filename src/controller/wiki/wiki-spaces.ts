/*
 * Carries out changes and reads of wiki spaces over two stores: Git repositories hold the pages,
 * and a page index holds a space's head, the revision it was last indexed at and the rows that
 * lookups read. A change is checked against the recorded head, committed from a temporary
 * checkout, made the new head and then indexed, all in the space's queue. Indexing may fail
 * without undoing the change, which leaves the indexed revision behind the head. A call to
 * beforeRead notices that gap and rebuilds the rows in the same queue. File contents and history
 * come straight from Git at a named revision.
 */
import type { WikiAsset, WikiHistoryItem, WikiRead, WikiSpace } from "#ipc/wiki.ts";
import type { Log } from "#lib/log.ts";
import { readPageFiles } from "#lib/wiki/engine/page-tree.ts";
import { WikiConflictError } from "#lib/wiki/engine/refusals.ts";
import type { NewWikiAsset, WikiChange, WikiRevision, WikiSpaceValues, WikiStorage } from "#lib/wiki/engine/types.ts";
import { wikiPageIndexRows } from "#lib/wiki/index-rows.ts";
import type { WikiLinkScope } from "#lib/wiki/links.ts";
import { pageFilePath } from "#lib/wiki/paths.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import { mapConcurrent } from "#shared/map-concurrent.ts";
import { Refusal } from "#shared/refusal.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import { WIKI_HISTORY_LIMIT } from "#shared/wiki/limits.ts";
import type { PageIndex } from "./page-index.ts";
import type { WikiRepositories } from "./wiki-repositories.ts";

/**
 * Each page read starts at least one git process, so this bounds how many #indexPages has running
 * for one change.
 */
const PAGES_AT_ONCE = 8;

class WikiScopeRefused extends Refusal {
  constructor() {
    super("This project is not on this device.");
  }
}

/** Keeps each space's pages in its repository, and the index of them up to date. */
export class WikiSpaces implements WikiStorage {
  readonly #index: PageIndex;
  readonly #repositories: WikiRepositories;
  readonly #log: Log;
  /** Changes of one space, and rebuilds of its index, run one after another. */
  readonly #queue = new KeyedQueue();
  /** The heads whose pages could not be indexed. The next start tries again. */
  readonly #unindexable = new Set<WikiRevision>();

  constructor({ index, repositories, log }: { index: PageIndex; repositories: WikiRepositories; log: Log }) {
    this.#index = index;
    this.#repositories = repositories;
    this.#log = log;
  }

  projectName(projectId: string): string {
    const name = this.#index.projectName(projectId);
    if (name === undefined) throw new WikiScopeRefused();
    return name;
  }

  findSpace(scope: WikiScope): WikiSpace | null {
    return this.#index.findSpace(scope);
  }

  /**
   * The values must describe the same scope: the new space is looked up by scope, and the
   * assertion would hide a null.
   */
  insertSpace(scope: WikiScope, values: WikiSpaceValues): WikiSpace {
    this.#index.insertSpace(values);
    return this.#index.findSpace(scope)!;
  }

  head({ id }: WikiSpace): WikiRevision | null {
    return this.#index.state(id).head;
  }

  commit({ id }: WikiSpace, change: WikiChange): Promise<WikiRevision> {
    return this.#queue.run(id, () => this.#commit(id, change));
  }

  /**
   * Must run inside the space's queue, since the head read here has to stay the head until
   * setHead.
   */
  async #commit(spaceId: string, change: WikiChange): Promise<WikiRevision> {
    const { baseRevision, builtOn, message, author, proposedMarkdown = null, index, files, mutate } = change;
    const { head, indexedRevision } = this.#index.state(spaceId);
    // A change made on an older head still passes if the files it was built on are the same there
    // and now. With base A, head B and builtOn ["x.md"], a commit that touched only y.md does no
    // harm. Two nulls are equal, so the first change of an empty space passes too.
    const isInTime =
      head === baseRevision ||
      (head && baseRevision && builtOn && (await this.#repositories.isSame(spaceId, [baseRevision, head], builtOn)));
    if (!isInTime)
      throw new WikiConflictError({
        expectedRevision: baseRevision,
        currentRevision: head,
        currentMarkdown: null,
        proposedMarkdown,
      });
    await this.#repositories.ensure(spaceId, head);
    const revision = await this.#repositories.withCheckout(spaceId, { head, files }, async (folder) => {
      await mutate(folder);
      return this.#repositories.record(spaceId, head, { folder, message, author });
    });
    // Until this line the change does not count. If the process stops after the push, the branch
    // holds a commit that the database does not know, and the next change starts from the recorded
    // head and pushes over it.
    this.#index.setHead(spaceId, revision);
    // Compares the values from before the change. If the index stood at Z while the head was A,
    // storing only this change's pages as revision B would hide what changed between Z and A, so
    // everything is indexed instead.
    const wasIndexed = indexedRevision === head;
    try {
      if (index === "none") {
        if (wasIndexed) this.#index.setIndexed(spaceId, revision);
      } else if (index === "all" || !wasIndexed) await this.#indexAll(spaceId, revision);
      else await this.#indexPages(spaceId, revision, index);
    } catch (error) {
      // The commit already stands, so an error here must not reach the caller as a failed change.
      // The indexed revision stays behind, which is how ensureIndexed finds the work.
      this.#log("The wiki index will be rebuilt on the next read.", error);
    }
    return revision;
  }

  /**
   * The checkout is gone once readPageFiles has settled, so the rows are made from what it
   * returned.
   */
  async #indexAll(spaceId: string, revision: WikiRevision): Promise<void> {
    const files = await this.#repositories.withCheckout(spaceId, { head: revision, files: "all" }, readPageFiles);
    this.#index.store(spaceId, {
      revision,
      rows: await wikiPageIndexRows(files, { space: this.#linkScope(spaceId) }),
      whole: true,
    });
  }

  async #indexPages(spaceId: string, revision: WikiRevision, paths: readonly string[]): Promise<void> {
    const files = await mapConcurrent(paths, PAGES_AT_ONCE, async (pagePath) => {
      const text = await this.#repositories.readFile(spaceId, revision, pageFilePath(pagePath));
      // Only null counts as missing. An empty page is an empty Buffer, which is truthy and gets
      // indexed.
      if (!text) throw new Error(`The page ${pagePath} is missing.`);
      return { pagePath, markdown: text.toString() };
    });
    // Only the changed pages are at hand, so the identities on record go along; #indexAll reads
    // all pages and needs none.
    const rows = await wikiPageIndexRows(files, {
      space: this.#linkScope(spaceId),
      indexed: this.#index.identities(spaceId),
    });
    this.#index.store(spaceId, { revision, rows, whole: false });
  }

  beforeRead({ id }: WikiSpace): Promise<void> {
    return this.ensureIndexed(id);
  }

  /** Rebuilds an index that a stopped or failed change left behind. A change must not wait for this: it comes after it. */
  async ensureIndexed(spaceId: string): Promise<void> {
    // An up-to-date index is answered without entering the queue, so such a read does not wait
    // behind a running change.
    if (!this.#trailingHead(spaceId)) return;
    await this.#queue.run(spaceId, async () => {
      // Looks again, since a change that was ahead in the queue may have moved the head or brought
      // the index up to date.
      const head = this.#trailingHead(spaceId);
      if (!head) return;
      try {
        await this.#indexAll(spaceId, head);
      } catch (error) {
        // Without this, each later read would repeat the same failing rebuild. A new commit has
        // another revision and is tried afresh. The error is not thrown, so the read goes on with
        // the older rows.
        this.#unindexable.add(head);
        this.#log("Could not rebuild the wiki index.", error);
      }
    });
  }

  /** The head of a space whose index is older, unless that could not be helped. */
  #trailingHead(spaceId: string): WikiRevision | null {
    const { head, indexedRevision } = this.#index.state(spaceId);
    return head && head !== indexedRevision && !this.#unindexable.has(head) ? head : null;
  }

  async readFile({ id }: WikiSpace, revision: WikiRevision, file: string): Promise<string | null> {
    // Whoever asks for another than the head may name one that never was.
    if (revision !== this.#index.state(id).head && !(await this.#repositories.has(id, revision))) return null;
    // An empty file gives an empty string, and only an absent one gives null.
    return (await this.#repositories.readFile(id, revision, file))?.toString() ?? null;
  }

  pageIdentity({ id }: WikiSpace, path: string) {
    return this.#index.pageIdentity(id, path);
  }

  identities({ id }: WikiSpace) {
    return this.#index.identities(id);
  }

  brokenLinkCandidates({ id }: WikiSpace) {
    return this.#index.withBrokenLinks(id);
  }

  pageRow({ id }: WikiSpace, path: string) {
    return this.#index.pageRow(id, path);
  }

  listPages({ id }: WikiSpace) {
    return this.#index.listPages(id);
  }

  family({ id }: WikiSpace, path: string) {
    return this.#index.family(id, path);
  }

  backlinks({ id }: WikiSpace, path: string) {
    return this.#index.backlinks(id, path);
  }

  /** The images with their bytes. One that is not on record, or can't be read, is left out. */
  async assets({ id: spaceId }: WikiSpace, revision: WikiRevision, paths: readonly string[]) {
    const images: WikiRead["assets"] = [];
    for (const { id, path, mime_type } of this.#index.assets(spaceId, paths)) {
      // Caught for each image, so that one failed read does not cost the page its other images.
      const bytes = await this.#repositories.readFile(spaceId, revision, path).catch((error: unknown) => {
        this.#log(`Could not read the wiki image ${path}.`, error);
        return null;
      });
      if (bytes)
        images.push({
          id,
          path,
          mime_type,
          url: `data:${mime_type};base64,${bytes.toString("base64")}`,
        });
    }
    return images;
  }

  recordAsset({ id }: WikiSpace, { path, mimeType, sizeBytes, revision }: NewWikiAsset): WikiAsset {
    return this.#index.insertAsset({
      space_id: id,
      path,
      mime_type: mimeType,
      size_bytes: sizeBytes,
      source_commit: revision,
    });
  }

  linkScope({ id }: WikiSpace): WikiLinkScope {
    return this.#linkScope(id);
  }

  /** Links that name an organization lead to a wiki that is not on this device. */
  #linkScope(spaceId: string): WikiLinkScope {
    return { orgSlug: "", projectId: this.#index.state(spaceId).projectId };
  }

  history({ id }: WikiSpace, upTo: WikiRevision, file: string): Promise<WikiHistoryItem[]> {
    return this.#repositories.history(id, { upTo, file, limit: WIKI_HISTORY_LIMIT });
  }
}
