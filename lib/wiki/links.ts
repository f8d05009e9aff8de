import { normalizeWikiPath } from "./paths.ts";
import { bracketLinks, replaceStretches, wikiAddressLinks } from "./scan.ts";

export type WikiLink = {
  /** The link as it is written. */
  raw: string;
  embed: boolean;
  /** A path, a title or an alias; empty for the page that holds the link. */
  target: string;
  heading: string | null;
  label: string | null;
  /** Only links with an address of the window have one. */
  href?: string;
};

export type ResolvedWikiLink = WikiLink & {
  resolvedPath: string | null;
  /** Several pages fit. */
  ambiguous: boolean;
  anchor: string | null;
};

/** By what links reach a page. */
export type WikiPageIdentity = { path: string; title: string; aliases: readonly string[] };

/** Which links belong to the space that is being changed. */
export type WikiLinkScope = { orgSlug: string; projectId: string | null };

/** The links `[[page]]` of a text, then those of the kind `[label](/app/wiki?path=page)`. */
export function extractWikiLinks(markdown: string): WikiLink[] {
  const links: WikiLink[] = [];
  for (const { start, end, embed, target, heading, label } of bracketLinks(markdown)) {
    links.push({
      raw: markdown.slice(start, end),
      embed,
      target: target.trim(),
      heading: heading?.trim() || null,
      label: label?.trim() || null,
    });
  }
  for (const { start, end, label, address } of wikiAddressLinks(markdown)) {
    const link = parseInternalWikiHref(markdown.slice(start, end), label, address);
    if (link) links.push(link);
  }
  return links;
}

function parseInternalWikiHref(raw: string, label: string, href: string): WikiLink | null {
  const url = URL.parse(href, "https://wiki.invalid");
  const target = url?.searchParams.get("path")?.trim();
  if (!url || !target || !/^\/app\/(?:@[^/]+\/)?wiki$/.test(url.pathname)) return null;
  return {
    raw,
    embed: false,
    target,
    heading: url.hash.slice(1) || null,
    label: label.replaceAll("\\]", "]") || null,
    href,
  };
}

/** The name by which a link reaches a heading. */
export function headingAnchor(heading: string): string {
  return heading
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s-]/gu, "")
    .replace(/\s+/g, "-")
    .replace(/-+/g, "-");
}

/** Finds the pages that a link may mean, without reading through all of them for each link. */
export class WikiPageNames {
  readonly #paths = new Map<string, string[]>();
  readonly #titles = new Map<string, string[]>();
  readonly #aliases = new Map<string, string[]>();

  constructor(pages: Iterable<WikiPageIdentity>) {
    for (const { path, title, aliases } of pages) {
      add(this.#paths, path, path);
      add(this.#titles, title, path);
      for (const alias of aliases) add(this.#aliases, alias, path);
    }
  }

  /** The paths of the pages with this path, else of those with this title, else of those with this alias. */
  find(target: string): readonly string[] {
    const name = target.toLowerCase();
    return this.#paths.get(pathOf(target)) ?? this.#titles.get(name) ?? this.#aliases.get(name) ?? [];
  }
}

function add(names: Map<string, string[]>, name: string, path: string): void {
  const key = name.toLowerCase();
  const paths = names.get(key);
  if (!paths) names.set(key, [path]);
  else if (!paths.includes(path)) paths.push(path);
}

function pathOf(target: string): string {
  try {
    return normalizeWikiPath(target);
  } catch {
    // It may still be a title or an alias.
    return "";
  }
}

export function resolveWikiLink<Link extends WikiLink>(
  link: Link,
  currentPath: string,
  pages: WikiPageNames,
): Link & ResolvedWikiLink {
  const found = link.target ? pages.find(link.target) : [currentPath];
  return Object.assign({}, link, {
    resolvedPath: found.length === 1 ? (found[0] ?? null) : null,
    ambiguous: found.length > 1,
    anchor: link.heading === null ? null : headingAnchor(link.heading),
  });
}

/** Whether a link leads into the space that is being changed. Links without an address always do. */
export function isWikiLinkInScope({ href }: WikiLink, scope: WikiLinkScope | null): boolean {
  const url = scope && href ? URL.parse(href, "https://wiki.invalid") : null;
  if (!scope || !url) return true;
  const slug = /^\/app\/@([^/]+)\/wiki$/.exec(url.pathname)?.[1];
  if (slug !== undefined && decoded(slug) !== scope.orgSlug) return false;
  if (url.searchParams.get("scope") === "org") return scope.projectId === null;
  const project = url.searchParams.get("project");
  return !project || project === scope.projectId;
}

function decoded(slug: string): string | null {
  try {
    return decodeURIComponent(slug);
  } catch {
    return null;
  }
}

export type WikiRewrite = {
  /** The page that holds the links. */
  currentPath: string;
  /** The pages as they were when the links were written. */
  pages: WikiPageNames;
  /** The new target by the old path. */
  targets: ReadonlyMap<string, string>;
  scope: WikiLinkScope | null;
};

/**
 * Leads links to other pages. Headings, labels and everything else stay as they are written, and so do the words of a
 * link that called its page by a name.
 */
export function rewriteWikiTargets(markdown: string, { currentPath, pages, targets, scope }: WikiRewrite): string {
  const newTarget = (link: WikiLink | null) => {
    if (!link?.target || !isWikiLinkInScope(link, scope)) return undefined;
    const { resolvedPath } = resolveWikiLink(link, currentPath, pages);
    const path = resolvedPath === null ? undefined : targets.get(resolvedPath);
    return path && { path, name: isAddress(link.target, resolvedPath!) ? null : link.target };
  };
  return rewriteAddresses(rewriteBrackets(markdown, newTarget), newTarget);
}

/** Whether a link names its page by the path, and not by words that only happen to be like it. */
const isAddress = (target: string, path: string) =>
  target === path || (target.includes("/") && pathOf(target) === path);

/** The path to which a link leads from now on, and the name by which it called its page, if any. */
type NewTarget = (link: WikiLink | null) => { path: string; name: string | null } | "" | undefined;

function rewriteBrackets(markdown: string, newTarget: NewTarget): string {
  const isRow = tableRows(markdown);
  const changes = [];
  for (const written of bracketLinks(markdown)) {
    const { start, end, embed, target, heading, label } = written;
    const raw = markdown.slice(start, end);
    const by = newTarget({
      raw,
      embed,
      target: target.trim(),
      heading,
      label,
    });
    if (!by) continue;
    const words = label ?? by.name;
    const bar = label === null && isRow(start) ? "\\|" : written.bar;
    const kept = `${heading === null ? "" : `#${heading}`}${words === null ? "" : bar + words}`;
    changes.push({
      start,
      end,
      by: `${embed ? "!" : ""}[[${by.path}${kept}]]`,
    });
  }
  return replaceStretches(markdown, changes);
}

/** Tells, asked from ever further right, whether a place may be in a table: there are bars beside the links of its line. */
function tableRows(markdown: string): (at: number) => boolean {
  let end = -1;
  let isRow = false;
  return (at) => {
    if (at <= end) return isRow;
    const start = markdown.lastIndexOf("\n", at) + 1;
    const lineBreak = markdown.indexOf("\n", at);
    end = lineBreak < 0 ? markdown.length : lineBreak;
    isRow = /(?<!\\)\|/.test(markdown.slice(start, end).replace(/\[\[[^[\]]*\]\]/g, ""));
    return isRow;
  };
}

function rewriteAddresses(markdown: string, newTarget: NewTarget): string {
  const changes = [];
  for (const { start, end, label, address } of wikiAddressLinks(markdown)) {
    const by = newTarget(parseInternalWikiHref(markdown.slice(start, end), label, address));
    if (!by) continue;
    const { pathname, searchParams, hash } = new URL(address, "https://wiki.invalid");
    searchParams.set("path", by.path);
    changes.push({
      start,
      end,
      by: `[${label}](${pathname}?${searchParams}${hash})`,
    });
  }
  return replaceStretches(markdown, changes);
}
