/*
 * Chooses what a run is told of the wiki by the slug of its bot. The result is a function of the
 * run's tools, so reading the pages and deciding whether to show them are separate steps.
 */
import { readAgentMemory, renderAgentMemory } from "#lib/agent-memory/agent-memory.ts";
import { canUseWiki, wikiMemory } from "#lib/agent-memory/wiki-memory.ts";
import type { Log } from "#lib/log.ts";
import { isForumAgentSlug } from "#shared/forum-agents/roster.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import type { LocalWiki } from "../../wiki/local-wiki.ts";
import type { PreparationInput } from "../coordinator/services.ts";

const SHARED: WikiScope = { kind: "org" };

/** What a run is told of the wiki: a specialist what it remembers, all others how to use it. */
export async function runMemory(
  botSlug: string | undefined,
  { wiki, log }: { wiki: Pick<LocalWiki, "read" | "search">; log: Log },
): Promise<PreparationInput["memory"]> {
  if (!isForumAgentSlug(botSlug)) return wikiMemory;
  const memory = await readAgentMemory(botSlug, {
    readPage: (path) => wiki.read({ scope: SHARED, path }),
    async searchPages(pathPrefix, limit) {
      const pages = await wiki.search({ scope: SHARED, pathPrefix, limit });
      return pages.map(({ path, title, updated_at: updatedAt }) => ({ path, title, updatedAt }));
    },
    // A failed read is logged here and does not go to the caller as an error.
    onError: (error) => log(`The ${botSlug} memory could not be read.`, error),
  });
  // The pages were read once, above. Calling this again with other tools only decides between that
  // text and an empty string.
  return (tools) => (canUseWiki(tools) ? renderAgentMemory(memory) : "");
}
