/*
 * Carries out what callers ask of a wiki space, from reading and saving pages to moving,
 * archiving, restoring and uploading. It checks and normalizes the input, describes each change of
 * files as a `WikiChange` and hands that to the storage's `commit`, which runs `mutate` on a
 * working folder. Requests that change files pass on the base revision of their caller, and
 * conflicts surface from `commit`. Page rows come from an index, so `beforeRead` has to end before
 * they are read. Saving and uploading make a missing space first; moving, archiving and restoring
 * refuse to work without one.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { WikiAsset, WikiHistoryItem, WikiPageRow, WikiPageSummary, WikiRead, WikiSpace } from "#ipc/wiki.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import { WIKI_HISTORY_LIMIT, WIKI_PAGE_MAX_BYTES, WIKI_PAGE_TOO_LARGE } from "#shared/wiki/limits.ts";
import { WikiHierarchyError } from "../hierarchy-error.ts";
import type { WikiPageIdentity } from "../links.ts";
import { parseWikiMarkdown } from "../markdown.ts";
import { moveMessage, pathBeforeMove } from "../moves.ts";
import {
  normalizeWikiPath,
  pageFilePath,
  titleFromPath,
  wikiAncestorPaths,
  wikiParentPath,
  withWikiHierarchy,
} from "../paths.ts";
import { wikiIdentityChanged, wikiSaveAffectedPaths } from "./affected-pages.ts";
import { planWikiAssetUpload, referencedWikiAssets } from "./assets.ts";
import { ensureWikiAncestors, hasPage, moveWikiSubtree, removeWikiSubtree, writePage } from "./page-tree.ts";
import { WikiConflictError } from "./refusals.ts";
import type {
  WikiActor,
  WikiChange,
  WikiRemoveRequest,
  WikiRenameRequest,
  WikiRestoreRequest,
  WikiRevision,
  WikiSaveRequest,
  WikiStorage,
  WikiUploadRequest,
} from "./types.ts";

const ORGANIZATION: WikiScope = { kind: "org" };

/**
 * Gives a new space its first commit, and thereby a head. The base is null and there is no
 * `builtOn`, so any commit that gets in first turns this one into a conflict, which
 * `#ensureRepository` expects. It writes no page, hence no index rows.
 */
const WIKI_SEED: WikiChange = {
  baseRevision: null,
  message: "Initialize Tarn Wiki",
  author: { name: "Tarn Wiki", email: "wiki@tarnwick.invalid" },
  index: "none",
  files: "all",
  mutate: (folder) =>
    writeFile(join(folder, ".tarn-wiki.yml"), "version: 1\nmarkdown: commonmark-gfm\nmain: refs/heads/main\n"),
};

/**
 * The rules of the wiki's operations, wherever its spaces are kept. Without a scope, an operation means the space that
 * all projects share.
 */
export class WikiEngine {
  readonly #storage: WikiStorage;

  constructor(storage: WikiStorage) {
    this.#storage = storage;
  }

  /** The scope's space; without `create`, null when there is none yet. */
  async getSpace({ scope, create = false }: { scope?: WikiScope | undefined; create?: boolean } = {}) {
    return create ? this.#createdSpace(scope) : this.#foundSpace(scope);
  }

  #foundSpace(scope: WikiScope = ORGANIZATION): WikiSpace | null {
    // The values are dropped here. The call is made for its lookup of the project's name, so that
    // an unknown project fails instead of looking like a project without a wiki.
    this.#spaceValues(scope);
    return this.#storage.findSpace(scope);
  }

  async #createdSpace(scope: WikiScope = ORGANIZATION): Promise<WikiSpace> {
    const space = this.#foundSpace(scope) ?? this.#storage.insertSpace(scope, this.#spaceValues(scope));
    // Runs for a space that was found as well: one that was inserted but never got its first
    // commit is completed by the next call.
    await this.#ensureRepository(space);
    return space;
  }

  /**
   * For operations on pages that must be there already. Creating a space for them would only leave
   * an empty one behind.
   */
  #existingSpace(scope: WikiScope | undefined): WikiSpace {
    const space = this.#foundSpace(scope);
    if (!space) throw new WikiHierarchyError("Wiki not found");
    return space;
  }

  /** Fails for a project that is not there, also when its space is only read. */
  #spaceValues(scope: WikiScope) {
    if (scope.kind === "org")
      return {
        owner_kind: "org",
        project_id: null,
        name: "Organization Wiki",
        slug: "organization",
      } as const;
    const { projectId } = scope;
    // The slug is built from the id, so two projects of the same name still get different slugs.
    return {
      owner_kind: "project",
      project_id: projectId,
      name: `${this.#storage.projectName(projectId)} Wiki`,
      slug: `project-${projectId}`,
    } as const;
  }

  async #ensureRepository(space: WikiSpace): Promise<void> {
    if (this.#storage.head(space)) return;
    try {
      await this.#storage.commit(space, WIKI_SEED);
    } catch (error) {
      // Somebody else began the space meanwhile.
      if (!(error instanceof WikiConflictError)) throw error;
    }
  }

  async listPages(scope?: WikiScope): Promise<WikiPageSummary[]> {
    const space = this.#foundSpace(scope);
    if (!space) return [];
    // Has to come before `listPages`, which would otherwise show the index as it was before the
    // latest commits.
    await this.#storage.beforeRead(space);
    return withWikiHierarchy(this.#storage.listPages(space));
  }

  /** A page as it is at the head, with what stands around it; null when there is none. */
  async read({
    scope,
    path,
    createSpace = false,
  }: {
    scope?: WikiScope | undefined;
    path: string;
    createSpace?: boolean;
  }): Promise<WikiRead | null> {
    const storage = this.#storage;
    const space = createSpace ? await this.#createdSpace(scope) : this.#foundSpace(scope);
    if (!space) return null;
    const pagePath = normalizeWikiPath(path);
    await storage.beforeRead(space);
    const page = storage.pageRow(space, pagePath);
    // No `await` stands between this and the row above, so nothing else in this process can run
    // between the two lookups. The text and the images are then both read at this one revision,
    // even if the head moves on.
    const revision = storage.head(space);
    if (!page || !revision) return null;
    const [markdown, around] = await Promise.all([
      storage.readFile(space, revision, pageFilePath(pagePath)),
      this.#around(space, pagePath),
    ]);
    // The index can name a page whose file is not in this revision; that counts as no page.
    if (markdown === null) return null;
    const { children } = around;
    return {
      space,
      page: {
        ...page,
        parentPath: wikiParentPath(pagePath),
        childCount: children.length,
      },
      markdown,
      revision,
      ...around,
      assets: await storage.assets(space, revision, referencedWikiAssets(markdown)),
    };
  }

  /** What leads to a page and on from it. Git reads the page meanwhile. */
  async #around(space: WikiSpace, path: string) {
    // Being `async` turns an error of these synchronous lookups into a rejection. Thrown directly,
    // it would keep `Promise.all` from ever taking charge of the file read that has already begun.
    return { backlinks: this.#storage.backlinks(space, path), ...this.#storage.family(space, path) };
  }

  async save(request: WikiSaveRequest): Promise<{ space: WikiSpace; page: WikiPageRow; revision: WikiRevision }> {
    const { scope, parentPath, operation, markdown, baseRevision, actor } = request;
    // Counts UTF-8 bytes, not characters: "ü" takes two. A text of exactly the limit passes, and
    // one above it is refused before a space is made for it.
    if (Buffer.byteLength(markdown) > WIKI_PAGE_MAX_BYTES) throw new WikiHierarchyError(WIKI_PAGE_TOO_LARGE);
    const space = await this.#createdSpace(scope);
    const parent = parentPath === undefined ? null : normalizeWikiPath(parentPath);
    const path = pathBelow(parent, normalizeWikiPath(request.path));
    const { title, aliases } = parseWikiMarkdown(markdown, path);
    const saved = { path, title, aliases };
    // Compares with what the index knows before the commit. Other pages reach this one by path,
    // title or alias, so a change of these makes their rows stale too, and `index` becomes "all".
    const isRenamed = wikiIdentityChanged(this.#storage.pageIdentity(space, path), saved);
    // `commit` gets this very array and reads it once `mutate` has ended. It must be added to in
    // place; a new array would never reach `commit`.
    const stalePaths = [path];

    const revision = await this.#storage.commit(space, {
      baseRevision,
      builtOn: [pageFilePath(path)],
      message: wikiCommitMessage(`Update ${path}`, actor),
      author: actor,
      proposedMarkdown: markdown,
      index: isRenamed ? "all" : stalePaths,
      files: [...wikiAncestorPaths(path), path].map(pageFilePath),
      mutate: async (folder) => {
        // Asks the working folder and not the index, since the change is built on the folder. It
        // has to be asked before anything is written.
        const exists = await hasPage(folder, path);
        if (operation === "create" && exists)
          throw new WikiHierarchyError("A page already exists here. Choose another name or update the existing page.");
        if (operation === "update" && !exists)
          throw new WikiHierarchyError("This page does not exist. Create it first.");
        // Must come before the missing ancestors are made, as the parent is one of them and would
        // then be found in every case.
        if (parent !== null && !(await hasPage(folder, parent)))
          throw new WikiHierarchyError("The parent page does not exist. Create it first or select another parent.");
        const created = await ensureWikiAncestors(folder, path);
        await writePage(folder, path, markdown);
        stalePaths.push(...created, ...this.#relinkedPaths(space, [saved, ...created.map(ancestorIdentity)]));
      },
    });

    // The commit stands by now. A missing row is therefore no refusal of the request but a plain
    // error, and the text is not lost.
    const page = this.#storage.pageRow(space, path);
    if (!page) throw new Error("The page was saved, but the wiki index could not be updated.");
    return { space, page, revision };
  }

  /** The other pages whose links lead somewhere else once these pages are there. */
  #relinkedPaths(space: WikiSpace, saved: readonly WikiPageIdentity[]): string[] {
    // The new identities replace those in the index. If saving `docs/setup` also makes `docs`, the
    // old entries of both are left out and the new ones added; neither path is returned, because
    // `save` already lists both as stale.
    const paths = new Set(saved.map(({ path }) => path));
    const others = this.#storage.identities(space).filter(({ path }) => !paths.has(path));
    const affected = wikiSaveAffectedPaths(this.#storage.brokenLinkCandidates(space), [...others, ...saved]);
    return affected.filter((path) => !paths.has(path));
  }

  /** Moves a page with its subpages. */
  async rename({ scope, baseRevision, actor, ...request }: WikiRenameRequest): Promise<WikiRevision> {
    const space = this.#existingSpace(scope);
    const from = normalizeWikiPath(request.from);
    const to = normalizeWikiPath(request.to);
    const linkScope = this.#storage.linkScope(space);
    // Links in any page may lead into the moved subtree, so all files and rows are involved, yet
    // only changes within the subtree are in the way. `pathBeforeMove` later reads the move out of
    // this message: other words here would cut off the page's history at the move.
    return this.#storage.commit(space, {
      baseRevision,
      builtOn: subtreeFiles(from),
      message: wikiCommitMessage(moveMessage(from, to), actor),
      author: actor,
      index: "all",
      files: "all",
      mutate: (folder) => moveWikiSubtree(folder, { from, to, linkScope }),
    });
  }

  /** Archives a page with its subpages: they stay in the history, from which they can be restored. */
  async remove({ scope, baseRevision, actor, ...request }: WikiRemoveRequest): Promise<WikiRevision> {
    const space = this.#existingSpace(scope);
    const path = normalizeWikiPath(request.path);
    // Null tells `removeWikiSubtree` that no page takes the place of the archived one.
    const replacementPath = request.replacementPath === undefined ? null : normalizeWikiPath(request.replacementPath);
    const linkScope = this.#storage.linkScope(space);
    return this.#storage.commit(space, {
      baseRevision,
      builtOn: subtreeFiles(path),
      message: wikiCommitMessage(`Archive ${path} and subpages`, actor),
      author: actor,
      index: "all",
      files: "all",
      mutate: (folder) => removeWikiSubtree(folder, { path, replacementPath, linkScope }),
    });
  }

  async restore({ revision: version, ...request }: WikiRestoreRequest): Promise<WikiRevision> {
    const space = this.#existingSpace(request.scope);
    const versions = await this.#versions(space, request.path);
    // Is -1 for a revision that is not listed, such as one beyond the history limit. It is then
    // tried with the path of the request.
    const at = versions.findIndex(({ sha }) => sha === version);
    // The one that took the page away stands for the page as it was until then.
    const [then, before] = at < 0 ? [{ sha: version, path: request.path }] : versions.slice(at);
    // With versions c3 (archived), c2 and c1, asking for c3 finds no file there and falls back to
    // the text of c2. Without an older version `before` is undefined, so the default applies and
    // the same file is read again, giving null.
    const read = async (from = then!) => this.#storage.readFile(space, from.sha, pageFilePath(from.path));
    const markdown = (await read()) ?? (await read(before));
    if (markdown === null) throw new WikiHierarchyError("Version not found");
    // Goes through `save`, so the size limit, the conflict check and the making of ancestors hold
    // here too. The text lands at the requested path, even if the page had another one at that
    // version.
    const { revision } = await this.save({ ...request, markdown: markdown.trim() });
    return revision;
  }

  /** Stores an image. The page that is to show it takes in the Markdown. */
  async uploadAsset({
    scope,
    baseRevision,
    actor,
    ...image
  }: WikiUploadRequest): Promise<{ asset: WikiAsset; revision: WikiRevision; markdown: string }> {
    // Planned first, so that an image refused here does not leave a new space behind.
    const { safeName, path, markdown } = planWikiAssetUpload(image);
    const space = await this.#createdSpace(scope);
    const revision = await this.#storage.commit(space, {
      baseRevision,
      builtOn: [path],
      message: wikiCommitMessage(`Upload ${safeName}`, actor),
      author: actor,
      index: "none",
      files: [path],
      mutate: async (folder) => {
        const file = join(folder, path);
        await mkdir(dirname(file), { recursive: true });
        await writeFile(file, image.bytes);
      },
    });
    // Follows the commit because the record needs its revision; a failed commit leaves no record
    // of an image.
    const asset = this.#storage.recordAsset(space, {
      path,
      mimeType: image.mimeType,
      sizeBytes: image.bytes.length,
      revision,
    });
    return { asset, revision, markdown };
  }

  /** The commits that touched a page, the newest first; also of one that is archived. */
  async history({ scope, path }: { scope?: WikiScope | undefined; path: string }): Promise<WikiHistoryItem[]> {
    const space = this.#foundSpace(scope);
    // The path of each version serves `restore` only and is taken off here.
    return space ? (await this.#versions(space, path)).map(({ path: _, ...version }) => version) : [];
  }

  /** Each with the path that the page had then. */
  async #versions(space: WikiSpace, path: string): Promise<(WikiHistoryItem & { path: string })[]> {
    const versions = [];
    let [place, upTo] = [
      normalizeWikiPath(path),
      this.#storage.head(space) as WikiRevision | `${WikiRevision}^` | null,
    ];
    // Each round follows the page under one path. If `b` was moved from `a` in c3, the first round
    // adds c4 and c3 with path `b`, the next goes on with the file of `a`. A round without a move
    // leaves `upTo` null and ends the loop.
    while (upTo && versions.length < WIKI_HISTORY_LIMIT) {
      const history = await this.#storage.history(space, upTo, pageFilePath(place));
      upTo = null;
      for (const version of history) {
        versions.push({ ...version, path: place });
        const before = pathBeforeMove(version.message, place);
        if (before === null) continue;
        // Starts at the parent of the move, since the move itself also touched the old file and
        // would be listed twice.
        [place, upTo] = [before, `${version.sha}^`];
        break;
      }
    }
    // The limit is checked only between rounds, so the last one may have gone past it.
    return versions.slice(0, WIKI_HISTORY_LIMIT);
  }
}

/** The file of a page, and the folder of those below it. */
const subtreeFiles = (path: string): string[] => [pageFilePath(path), `pages/${path}`];

/**
 * Parent `docs` and name `setup` give `docs/setup`, while `a/b` below a parent is refused. The
 * joined path is normalized again, so the rules for paths hold for the whole and not just for its
 * parts.
 */
function pathBelow(parent: string | null, path: string): string {
  if (parent === null) return path;
  if (path.includes("/")) throw new WikiHierarchyError("With parentPath, supply only the new page name in path.");
  return normalizeWikiPath(`${parent}/${path}`);
}

/**
 * Describes an ancestor made in the running change, which the index cannot know yet.
 */
function ancestorIdentity(path: string): WikiPageIdentity {
  return {
    path,
    title: titleFromPath(path),
    aliases: [],
  };
}

/**
 * Gives, for instance, "Update docs/setup", a blank line and "Source: agent thread=t1 run=r1".
 * Missing or empty ids are left out.
 */
function wikiCommitMessage(summary: string, { source, threadId, runId }: WikiActor): string {
  return `${summary}\n\nSource: ${source}${threadId ? ` thread=${threadId}` : ""}${runId ? ` run=${runId}` : ""}`;
}
