import type { PullRequestKey } from "../storage/github-watch.ts";

/** So many things are described; of the others there is one line. */
export const GITHUB_DIGEST_MAX_ITEMS = 10;

/** Something that happened on a pull request. */
export type DigestItem = {
  kind: "ci_failure" | "review_comment";
  /** The commit of a failure, or the comment; null for a review as a whole. */
  id: string | null;
  key: PullRequestKey;
  author: string | null;
  excerpt: string | null;
  url: string | null;
};

/** A list of what happened, after so many things that were listed before. */
export function renderDigestItems(items: readonly DigestItem[], listed: number): string {
  const room = Math.max(0, GITHUB_DIGEST_MAX_ITEMS - listed);
  const rest = items.slice(room);
  const lines = items.slice(0, room).map(digestLine);
  if (rest.length > 0) lines.push(`- ${rest.length} more: ${rest.map(labelOf).join(", ")}`);
  return lines.join("\n");
}

/** Safe in a Markdown link, whatever the address holds. */
export function markdownLink(label: string, url: string): string {
  const escaped = url.replace(/\s/g, "%20").replaceAll("(", "%28").replaceAll(")", "%29");
  return `[${label}](${escaped})`;
}

function digestLine(item: DigestItem): string {
  const { author, excerpt, key, url } = item;
  const label = labelOf(item);
  return [
    `- ${label.charAt(0).toUpperCase()}${label.slice(1)} on \`${key.repoFullName}\` #${key.number}`,
    author && ` by @${author}`,
    excerpt && `: "${excerpt}"`,
    url && ` (${markdownLink("open", url)})`,
  ]
    .filter(Boolean)
    .join("");
}

function labelOf({ id, kind }: DigestItem): string {
  if (kind === "ci_failure") return `failing checks at ${id ?? "the PR head"}`;
  return id === null ? "top-level review" : `review comment ${id}`;
}
