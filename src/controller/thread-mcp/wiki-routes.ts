/*
 * Answers the wiki tools of agents over HTTP. The helper route wraps each handler: it checks that
 * the run is active, parses the body, picks the shared or the project's wiki, and turns known
 * errors into HTTP answers. Proposals go on to createPage or updatePage, which both end in save;
 * moves and archivings go through unlessChanged. Writes name the revision they build on, and a
 * WikiConflictError means that the wiki has moved on since: proposals then look again and retry,
 * the others report a conflict.
 */
import type { z } from "zod";
import { agentReadmeBudgetError, foreignHomeError } from "#lib/agent-memory/agent-home.ts";
import { systemBotName } from "#lib/bots/bot-seeds.ts";
import { isCoordinationAgent } from "#lib/bots/coordination-agents.ts";
import {
  wikiArchiveBody,
  wikiMoveBody,
  wikiProposeBody,
  wikiReadBody,
  wikiSearchBody,
  wikiTools,
} from "#lib/mcp/tools/wiki.ts";
import { wikiPageUrl } from "#lib/wiki/addresses.ts";
import { applyDocumentPatch, DocumentPatchError, HunkMisfit } from "#lib/wiki/document-patch.ts";
import { WikiConflictError } from "#lib/wiki/engine/refusals.ts";
import type { WikiActor } from "#lib/wiki/engine/types.ts";
import { pathAfterMove } from "#lib/wiki/moves.ts";
import { normalizeWikiPath } from "#lib/wiki/paths.ts";
import {
  wikiPatchMismatch,
  wikiReadToolResult,
  wikiSearchToolResult,
  wikiWriteConflict,
} from "#lib/wiki/tool-answers.ts";
import { Refusal } from "#shared/refusal.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { LocalWiki } from "../wiki/local-wiki.ts";
import { WikiGitError } from "../wiki/wiki-git.ts";
import type { Caller } from "./host/callers.ts";
import { assertRunning } from "./host/callers.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

/** By this name patches call the page that they are for. */
const PATCHED_FILE = "page.md";
/**
 * Follows the message of a DocumentPatchError, so that the agent can correct the patch without
 * looking up its form.
 */
const PATCH_FORM = `Use *** Begin Patch, *** Update File: ${PATCHED_FILE}, @@, context/deletion/addition lines, and *** End Patch. Or send complete markdown with baseRevision instead.`;

type WikiRoutesOptions = { wiki: LocalWiki; threads: Pick<Threads, "get"> };

/** What a call works on, and in whose name. */
type Place = {
  scope: WikiScope;
  actor: WikiActor;
  /** Fails for what only another agent may change; with `all` also when that is one of the pages below. */
  assertMayChange(path: string, reach?: { all: boolean }): void;
};

/** Lets agents read and keep the wiki of their project, and the one that all projects share. */
export function wikiRoutes({ wiki, threads }: WikiRoutesOptions): Route[] {
  // The bound on Schema is what lets the wrapper read request.scope whatever else a tool takes.
  const route = <Schema extends z.ZodType<{ scope?: "org" | "project" | undefined }>>(
    name: string,
    schema: Schema,
    answer: (request: z.infer<Schema>, place: Place) => Promise<object>,
  ) =>
    toolRoute(`POST /api/thread-mcp/${name}`, async (caller, body) => {
      // Comes before parsing, so an inactive run hears that it is inactive even when its body is
      // malformed.
      assertRunning(caller);
      const request = parseBody(schema, body);
      const { projectId } = threads.get(caller.threadId);
      // Without a scope a call works on the project's wiki; the shared one has to be asked for.
      const scope: WikiScope = request.scope === "org" ? { kind: "org" } : { kind: "project", projectId };
      try {
        // Without await a rejected answer would leave this block uncaught, and asAnswer would not
        // translate it.
        return await answer(request, {
          scope,
          actor: agentOf(caller),
          assertMayChange(path, reach) {
            // False for a project, where agents may change each other's homes; otherwise the
            // message of the refusal, if there is one.
            const refusal = scope.kind === "org" && foreignHomeError(path, caller.run.botSlug, reach);
            if (refusal) throw new HttpError(403, refusal);
          },
        });
      } catch (error) {
        throw asAnswer(error);
      }
    });

  return [
    route("wiki-spaces", wikiTools.wiki_list_spaces.input, async (_, { scope }) => {
      // Both spaces are created first, so the list has the shared wiki and the caller's own even
      // when nobody has written there yet.
      await wiki.getSpace({ create: true });
      await wiki.getSpace({ scope, create: true });
      return { spaces: wiki.listSpaces() };
    }),
    route("wiki-search", wikiSearchBody, async (search, { scope }) => {
      await wiki.getSpace({ scope, create: true });
      // The resolved scope comes last to replace the plain word that the request carries under the
      // same name.
      return wikiSearchToolResult(await wiki.search({ ...search, scope }), scope);
    }),
    route("wiki-read", wikiReadBody, async ({ path, startLine, endLine }, { scope }) => {
      const page = await wiki.read({ scope, path, createSpace: true });
      if (!page) throw new HttpError(404, await whyNoPage(wiki, scope, path));
      return wikiReadToolResult(page, scope, { startLine, endLine });
    }),
    route("wiki-propose", wikiProposeBody, (request, place) =>
      request.operation === "create" ? createPage(wiki, request, place) : updatePage(wiki, request, place),
    ),
    route("wiki-move", wikiMoveBody, async ({ from, to, baseRevision }, { scope, actor, assertMayChange }) => {
      const path = normalizeWikiPath(to);
      // Both ends are checked along with the pages below them: moving agents away would carry off
      // every home, and moving a page to agents would put it above them.
      for (const moved of [normalizeWikiPath(from), path]) assertMayChange(moved, { all: true });
      return unlessChanged("moving", async () => {
        const revision = await wiki.rename({ scope, from, to, baseRevision, actor });
        return { status: "moved", path, url: wikiPageUrl(path, scope), revision };
      });
    }),
    route("wiki-archive", wikiArchiveBody, async ({ replacementPath, baseRevision, ...page }, place) => {
      const { scope, actor } = place;
      const path = normalizeWikiPath(page.path);
      place.assertMayChange(path, { all: true });
      return unlessChanged("archiving", async () => {
        const revision = await wiki.remove({ scope, path, replacementPath, baseRevision, actor });
        return { status: "archived", path, revision };
      });
    }),
  ];
}

async function whyNoPage(wiki: LocalWiki, scope: WikiScope, path: string): Promise<string> {
  // Takes the first entry as the latest change. If its message tells of a move, the agent learns
  // the new path; after an archiving it hears just that the page is missing.
  const [latest] = await wiki.history({ scope, path });
  const moved = latest && pathAfterMove(latest.message, normalizeWikiPath(path));
  return `Wiki page not found.${moved ? ` It has moved to ${moved}.` : ""}`;
}

/** Whom the wiki's history names for a run's changes. */
function agentOf({ run, threadId }: Caller): WikiActor {
  // Only coordination agents appear under a name of their own; other runs, and those without a
  // system name, share the general one.
  const { botSlug, id: runId } = run;
  return {
    userId: null,
    name: (isCoordinationAgent(botSlug) && systemBotName(botSlug)) || "Tarn Agent",
    email: "agent@tarnwick.invalid",
    source: "agent",
    threadId,
    runId,
  };
}

type Proposal = z.infer<typeof wikiProposeBody>;

/**
 * Refuses to overwrite: a page already at the path is answered as a conflict with its present
 * text, so that the agent can update it instead.
 */
async function createPage(wiki: LocalWiki, { parentPath, markdown, ...request }: Proposal, place: Place) {
  const { scope } = place;
  const parent = parentPath === undefined ? null : normalizeWikiPath(parentPath);
  const name = normalizeWikiPath(request.path);
  // Checked after normalizing: "Set up" below "Hats" becomes hats/set-up, while "a/b" is refused.
  if (parent !== null && name.includes("/"))
    throw new HttpError(400, "With parentPath, path must be a single page name.");
  if (parent !== null && !(await wiki.read({ scope, path: parent })))
    throw new HttpError(404, `Parent Wiki page not found: ${parent}`);
  const path = parent === null ? name : `${parent}/${name}`;
  // Ends with a save, a conflict over this very page, or an error. Each round looks for the page
  // again, since the change that got in between may have created it.
  for (;;) {
    const present = await wiki.read({ scope, path });
    if (present) return wikiWriteConflict(path, present);
    // Comes after the look at the page, so for a taken path the agent hears of the conflict first,
    // even without markdown.
    if (markdown === undefined) throw new HttpError(400, "markdown is required when creating a page.");
    const baseRevision = await headOf(wiki, scope);
    try {
      return await save(wiki, { path, operation: "create", markdown, baseRevision }, place);
    } catch (error) {
      // Other pages changed meanwhile, which is nothing to a new one.
      if (!(error instanceof WikiConflictError)) throw error;
    }
  }
}

/**
 * Compares texts, not revisions, because a change to any page gives the wiki a new revision. An
 * old baseRevision is therefore fine as long as this page reads the same as it did then.
 */
async function updatePage(wiki: LocalWiki, request: Proposal, place: Place): Promise<object> {
  const { baseRevision, markdown, patch } = request;
  const { scope } = place;
  if (request.parentPath !== undefined) throw new HttpError(400, "parentPath is only valid when creating a page.");
  const path = normalizeWikiPath(request.path);
  for (;;) {
    const page = await wiki.read({ scope, path });
    // The text that the agent has seen, or null if it named no revision or the page did not exist
    // at that one.
    const seen = baseRevision ? await wiki.readVersion({ scope, path, revision: baseRevision }) : null;
    // The agent knew the page and it is gone now, so it gets the current head to create it anew. A
    // page it can't have seen is a 404 below.
    if (!page && seen !== null) return wikiWriteConflict(path, null, await headOf(wiki, scope));
    if (!page) throw new HttpError(404, "The page does not exist. Create it with complete markdown.");
    if (!baseRevision) throw new HttpError(400, "baseRevision is required when updating a page. Read the page first.");
    // Equal when both are missing and when both are given, so either case is refused.
    if ((markdown === undefined) === (patch === undefined))
      throw new HttpError(400, "Provide exactly one of markdown (complete page content) or patch when updating.");
    try {
      // Empty markdown counts as given and empties the page. A patch is tried on the present text
      // before the comparison below, so one that doesn't fit is a mismatch even if its base is
      // old.
      const text = markdown ?? applyDocumentPatch(page.markdown, patch!, PATCHED_FILE);
      if (seen !== page.markdown) return wikiWriteConflict(path, page);
      const { revision } = page;
      // Builds on the revision just read, not on the agent's, which other pages may have outdated.
      // Awaited here so that a conflict starts another round.
      return await save(wiki, { path, operation: "update", markdown: text, baseRevision: revision }, place);
    } catch (error) {
      if (error instanceof HunkMisfit) return wikiPatchMismatch(path, page, error);
      // It may have been another page that changed meanwhile.
      if (!(error instanceof WikiConflictError)) throw error;
    }
  }
}

async function headOf(wiki: LocalWiki, scope: WikiScope) {
  const space = await wiki.getSpace({ scope, create: true });
  return space && wiki.head(space.id);
}

type Save = Pick<Parameters<LocalWiki["save"]>[0], "path" | "operation" | "markdown" | "baseRevision">;

/**
 * The budget comes before the ownership check: an overlong readme for a foreign home is a 400, not
 * a 403. Both come before the wiki is touched.
 */
async function save(wiki: LocalWiki, request: Save, { scope, actor, assertMayChange }: Place) {
  const overBudget = scope.kind === "org" && agentReadmeBudgetError(request.path, request.markdown);
  if (overBudget) throw new HttpError(400, overBudget);
  assertMayChange(request.path);
  const { page, revision } = await wiki.save({ ...request, scope, actor });
  const { path } = page;
  return {
    status: "saved",
    path,
    url: wikiPageUrl(path, scope),
    revision,
    sourceThreadId: actor.threadId,
    sourceRunId: actor.runId,
  };
}

/**
 * Unlike the proposals this doesn't try again: the agent gets the current revision and has to read
 * the page before it repeats the call.
 */
async function unlessChanged(doing: "moving" | "archiving", change: () => Promise<object>): Promise<object> {
  try {
    return await change();
  } catch (error) {
    if (!(error instanceof WikiConflictError)) throw error;
    return {
      status: "conflict",
      revision: error.conflict.currentRevision,
      message: `The wiki changed. Read the page again before ${doing} it.`,
    };
  }
}

/** What the agent can do something with, told in its own words. */
function asAnswer(error: unknown): unknown {
  if (error instanceof DocumentPatchError) {
    const message = `${error.message} ${PATCH_FORM}`;
    return new HttpError(400, message, { statusCode: 400, statusMessage: "Invalid wiki patch", message });
  }
  if (error instanceof Refusal) return new HttpError(400, error.message);
  if (error instanceof WikiGitError) {
    // The full stop goes because the reason is set in brackets within a longer sentence.
    const reason = sentenceOf(error, "").replace(/\.$/, "");
    return new HttpError(
      503,
      `Wiki storage is unavailable (${reason}). Continue the main task without wiki memory and mention the failure in your final response.`,
    );
  }
  // An HttpError thrown by a handler passes through here with its own status, and so does what
  // none of the cases knows.
  return error;
}
