/*
 * Answers questions about the page through one PageReader, which is handed the size budgets, and
 * keeps a single CommentedElements for as long as the command table lives.
 */
import type { PageReader } from "../core/parts.ts";
import type { Commands } from "./command.ts";
import { CommentedElements } from "./commented-elements.ts";
import { elementOf } from "./dom-commands.ts";

const OUTLINE_MAX = 240_000;
const HTML_MAX = 60_000;

/** What agents and comments need to know of the page. */
export function readingCommands(reader: PageReader): Commands {
  const commented = new CommentedElements(reader);
  return {
    browser_dom_context: {
      failure: "Element context failed: ",
      run: (args) => reader.buildElementContext(elementOf(args)),
    },
    browser_agent_snapshot: {
      failure: "Preview snapshot failed: ",
      // An empty ariaScope counts as none, so the outline then covers the whole page. The HTML is
      // read only when includeHtml is exactly true; otherwise the field is still there, as an
      // empty string.
      run: ({ ariaScope, includeHtml }) => ({
        url: reader.sanitizedCapturedUrl(location.href),
        title: document.title,
        aria: reader.agentAriaTree(OUTLINE_MAX, ariaScope ? String(ariaScope) : undefined),
        components: reader.agentSourceHints(),
        viewport: { width: innerWidth, height: innerHeight, dpr: devicePixelRatio },
        html: includeHtml === true ? reader.sanitizedPageHtml(HTML_MAX) : "",
      }),
    },
    browser_comment_locate: {
      failure: "",
      run({ url, selector, text }) {
        commented.show({ url: String(url), selector: String(selector), text: String(text ?? "") });
        return { found: true };
      },
    },
  };
}
