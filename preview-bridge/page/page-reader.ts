/*
 * Joins the page-reading functions of several modules into one object that satisfies PageReader,
 * so a user of them needs just this value.
 */
import type { PageReader } from "../core/parts.ts";
import { buildElementContext } from "./element-context.ts";
import { sanitizedPageHtml } from "./markup.ts";
import { agentAriaTree } from "./outline.ts";
import { sanitizedCapturedUrl } from "./redaction.ts";
import { agentSourceHints } from "./source-components.ts";

export const pageReader: PageReader = {
  buildElementContext,
  sanitizedCapturedUrl,
  sanitizedPageHtml,
  agentAriaTree,
  agentSourceHints,
};
