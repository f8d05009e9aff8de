/*
 * Gathers in one object what an agent is told about an element: the page around it, its
 * description, its markup and its parent's, its live state and the components that drew it.
 * Everything is read from the live page during the call. Secrets are replaced by the helpers that
 * read each part, before the parts are put together.
 */
import type { ElementContext } from "#shared/preview-element.ts";
import { describeElement } from "./element-description.ts";
import { sanitizedOuterHtml } from "./markup.ts";
import { isSensitiveField, REDACTED, sanitizedCapturedUrl } from "./redaction.ts";
import { sourceHintFor, sourceStackFor } from "./source-components.ts";
import { truncateContext } from "./truncate-context.ts";

const VALUE_MAX = 500;
const HTML_MAX = 8_000;
const NEARBY_HTML_MAX = 12_000;

/** What an agent needs to know of an element to change it in the source. */
export function buildElementContext(element: Element): ElementContext {
  // Worked out once, since the hint is derived from the same stack.
  const sourceStack = sourceStackFor(element);
  return {
    page: pageContext(),
    element: describeElement(element),
    outerHtml: sanitizedOuterHtml(element, HTML_MAX),
    nearbyHtml: sanitizedOuterHtml(element.parentElement ?? element, NEARBY_HTML_MAX),
    liveState: liveStateOf(element),
    source: sourceHintFor(element, sourceStack),
    sourceStack,
  };
}

function pageContext(): ElementContext["page"] {
  const url = sanitizedCapturedUrl(location.href);
  // Read from the raw address, because a user name or password there marks the navigation as
  // redacted even if the cleaned address shows no placeholder.
  const { username, password } = new URL(location.href);
  return {
    url,
    navigationRedacted: /\[redacted\]|%5Bredacted%5D/i.test(url) || username !== "" || password !== "",
    title: document.title,
    viewport: {
      width: innerWidth,
      height: innerHeight,
      devicePixelRatio: devicePixelRatio || 1,
    },
    scroll: { x: Math.round(scrollX), y: Math.round(scrollY) },
  };
}

/** What the person entered or chose, which the markup does not show. */
function liveStateOf(element: Element): ElementContext["liveState"] {
  // Which properties exist decides what is reported: a div gives an empty object, an empty text
  // field still gives value "", and a select without a choice gives selectedIndex -1.
  const { value, checked, selectedIndex } = element as Partial<HTMLInputElement & HTMLSelectElement>;
  return {
    ...(value !== undefined && {
      value: isSensitiveField(element) ? REDACTED : truncateContext(value, VALUE_MAX),
    }),
    ...(checked !== undefined && { checked: checked === true }),
    ...(typeof selectedIndex === "number" && { selectedIndex }),
  };
}
