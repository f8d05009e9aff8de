import { headStart } from "./page-head.ts";

/** The script that lets the window see and steer a previewed page. */
export type BridgeAsset = {
  script: string;
  /** The origin of the window, which alone may drive it. */
  parentOrigin: string;
  /** The script that takes pictures of the page. */
  snapdom?: string;
};

export const BRIDGE_PATH = "/_tarn/preview-bridge.js";

/**
 * Puts the script before all others, of which it tells what they log and how they fail. The text's own encoding does not
 * matter: the tag is the same in all that this can be asked for.
 */
export function injectBridgeTag(html: string, parentOrigin: string): string {
  const tag = bridgeTagForParentOrigin(parentOrigin);
  if (!html.includes("<")) return html;
  const page = withoutPolicies(html);
  const at = headStart(page);
  return page.slice(0, at) + tag + page.slice(at);
}

export function bridgeTagForParentOrigin(parentOrigin: string): string {
  const url = URL.parse(parentOrigin);
  if (!url) throw new TypeError("parentOrigin must be an absolute URL");
  return `<script src="${BRIDGE_PATH}" data-tarn-parent-origin="${originOf(url)}"></script>`;
}

function originOf({ protocol, host, origin }: URL): string {
  if (protocol === "https:" || protocol === "http:") return origin;
  if (protocol !== "tarn-local:") throw new TypeError("parentOrigin must use http or https");
  // Outside of pages such a URL has no origin of its own.
  if (!/^[a-z0-9.-]+$/i.test(host)) throw new TypeError("parentOrigin must name its host");
  return `${protocol}//${host.toLowerCase()}`;
}

/** Whether an answer with these headers is a page that may run the script. */
export function shouldInjectPreviewBridge(headers: Readonly<Record<string, string | string[] | undefined>>): boolean {
  const type = String(headers["content-type"] ?? "")
    .split(";", 1)[0]!
    .trim()
    .toLowerCase();
  const policy = String(headers["content-security-policy"] ?? "");
  const isPage = type === "text/html" || type === "application/xhtml+xml";
  return isPage && !/(?:^|[;,])\s*sandbox(?:[\s;,]|$)/i.test(policy);
}

/** The page without the policies that it holds itself, which would keep the script out. */
function withoutPolicies(html: string): string {
  let kept = "";
  let end = 0;
  for (const { index } of html.matchAll(/<meta(?=[\s/])/gi)) {
    if (index < end) continue;
    const close = html.indexOf(">", index) + 1;
    if (close === 0) break;
    const isPolicy = POLICY.test(html.slice(index, close));
    kept += html.slice(end, isPolicy ? index : close);
    end = close;
  }
  return kept + html.slice(end);
}

const POLICY =
  /\shttp-equiv\s*=\s*(?:"\s*content-security-policy\s*"|'\s*content-security-policy\s*'|content-security-policy(?=\s|\/?>))/i;
