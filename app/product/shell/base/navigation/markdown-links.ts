import { parseQuery } from "vue-router";
import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { artifactViewerSlug } from "#shared/links/artifact-viewer.ts";
import { isAllowedExternalUrl } from "#shared/links/external-link.ts";
import { parseThreadLink, threadLinkRoute } from "#shared/links/thread-link.ts";
import { PLACEHOLDER_ORIGIN, resolveAppPath } from "./app-paths.ts";
import { parseDestination } from "./destinations.ts";

/** How a link behaves: `to` is a hash route of this window, `target` opens it elsewhere, neither stays on the page. */
export type ResolvedLink =
  | { href: string; to: string; target?: never; rel?: never }
  | { href: string; to?: never; target: "_blank"; rel: "noopener noreferrer" }
  | { href: string; to?: never; target?: never; rel?: never };

/** A link as a text of the application holds it, to be pasted into a prompt, a post or a page. */
export const markdownLink = (title: string, address: string): string =>
  `[${title.replace(/[\\[\]]/g, "\\$&")}](${address})`;

/** How a link in a rendered text behaves, or null when it stays plain text. */
export function resolveMarkdownLink(text: string): ResolvedLink | null {
  const address = text.startsWith("/a/") ? `${LOCAL_APP_ORIGIN}${text}` : text;
  if (artifactViewerSlug(address)) return newWindow(address);
  const threadLink = parseThreadLink(address);
  if (threadLink) return inApp(`#${threadLinkRoute(threadLink)}`);

  if (text.startsWith("#/")) return parseDestination(text.slice(1).replace(/[?#].*$/s, ""), {}) ? inApp(text) : null;
  if (text.startsWith("#")) return { href: text };
  if (!URL.canParse(address, PLACEHOLDER_ORIGIN)) return null;
  const url = new URL(address, PLACEHOLDER_ORIGIN);
  if (url.origin !== PLACEHOLDER_ORIGIN) return isAllowedExternalUrl(url.href) ? newWindow(url.href) : null;

  // `app/page.tsx` is a file that an agent speaks of, not a place in the application.
  const route = text.startsWith("/") ? resolveAppPath(text) : text;
  return route.startsWith("#/") ? inApp(route) : null;
}

/** Leaves out `only`, which is for torn-off windows: it closes all other tabs, and no text may do that. */
function inApp(written: string): ResolvedLink {
  // As the browser reads it, which skips line breaks and tabs.
  const { hash } = new URL(written, PLACEHOLDER_ORIGIN);
  const route = hash.replace(/^(#[^?#]*)\?([^#]*)/, (_, path: string, query: string) => {
    const kept = query.split("&").filter((part) => !("only" in parseQuery(part)));
    return kept.length > 0 ? `${path}?${kept.join("&")}` : path;
  });
  return { href: route, to: route };
}

function newWindow(href: string): ResolvedLink {
  return { href, target: "_blank", rel: "noopener noreferrer" };
}
