import type { WikiPageRow } from "#ipc/wiki.ts";
import type { WikiPageIdentity } from "../links.ts";
import { WikiPageNames } from "../links.ts";

type Names = Pick<WikiPageIdentity, "title" | "aliases">;

/** Whether links may reach a page by other names than before. */
export function wikiIdentityChanged(before: Names | undefined, now: Names): boolean {
  if (!before) return false;
  return before.title !== now.title || JSON.stringify(before.aliases) !== JSON.stringify(now.aliases);
}

/** The pages whose broken links mean something else among these pages than they did. */
export function wikiSaveAffectedPaths(
  candidates: readonly Pick<WikiPageRow, "path" | "broken_links">[],
  pages: readonly WikiPageIdentity[],
): string[] {
  const names = new WikiPageNames(pages);
  const isStale = ({ target, ambiguous }: WikiPageRow["broken_links"][number]) => {
    const { length } = names.find(target);
    return length === 1 || length > 1 !== ambiguous;
  };
  return candidates.filter(({ broken_links }) => broken_links.some(isStale)).map(({ path }) => path);
}
