/*
 * Writes the Markdown that describes a requested change to an agent. A single element without an
 * area gets its own layout with its HTML in full and the HTML around it; an area or several
 * elements get a middle part of their own, in which long HTML is cut. Opening and errors are the
 * same in both cases. The builders return lists of blocks and `document` puts the blank lines
 * between them, so a block needs no spacing at its ends.
 */
import type { ElementContext, PreviewElement } from "#shared/preview-element.ts";
import { fenced, inlineCode } from "../../fenced.ts";
import { elementLabel } from "./element-label.ts";
import { type CapturedSelection, type PageIssues, sizeText } from "./selection.ts";

/** In characters. Several elements share the first one. */
const ELEMENTS_HTML_MAX = 24_000;
/**
 * In characters, for the one container of an area, which shares its room with no other element.
 */
const CONTAINER_HTML_MAX = 8_000;

type Request = { requestedChange: string; capturedAt: string; issues: PageIssues };

/** What an agent is told of a change that the person wants of an area, or of one or more elements. */
export function changeRequestText({ selection, ...request }: Request & { selection: CapturedSelection }): string {
  const { primary, others, region } = selection;
  if (!region && others.length === 0) return elementChangeRequest({ ...request, context: primary });
  const contexts = [primary, ...others];
  // An area wins over `others`: its elements come from `region.elements`, and the contexts in
  // `others` are not written out.
  const title = region ? "area change request" : `change request for ${contexts.length} elements`;
  return document([
    ...opening(title, request, primary),
    ...(region ? areaBlocks(region, primary) : elementsBlocks(contexts)),
    ...issueBlocks(request.issues),
  ]);
}

export function elementChangeRequest({ context, ...request }: Request & { context: ElementContext }): string {
  return document([
    ...opening("element change request", request, context),
    "## Selected element",
    elementFacts(context),
    "### Likely component or source",
    sourceText(context),
    "### Selected HTML",
    fenced(context.outerHtml, "html"),
    "### Nearby interface HTML",
    fenced(context.nearbyHtml, "html"),
    ...issueBlocks(request.issues),
  ]);
}

/**
 * Inside this module the name hides the browser's global `document`.
 */
const document = (blocks: readonly string[]): string => `${blocks.join("\n\n")}\n`;

function opening(title: string, { requestedChange, capturedAt }: Request, { page }: ElementContext): string[] {
  // Address, viewport and scroll position are read from the first context and stand for the whole
  // request.
  const { url, viewport, scroll } = page;
  return [
    `# Live preview ${title}`,
    "## Requested change",
    requestedChange.trim(),
    "## Preview state",
    [
      `- Captured: ${capturedAt}`,
      `- Route: ${url}`,
      `- Page title: ${page.title || "(untitled)"}`,
      `- Viewport: ${viewport.width}×${viewport.height} at ${viewport.devicePixelRatio}x DPR`,
      `- Scroll position: ${scroll.x}, ${scroll.y}`,
    ].join("\n"),
  ];
}

function elementFacts({ element, liveState }: ElementContext): string {
  const { selector, tag, readableText } = element;
  return [
    `- Selector: ${inlineCode(selector)}`,
    `- Tag: ${inlineCode(tag)}`,
    `- Text: ${readableText || "(no text)"}`,
    `- Bounds: ${placeText(element)}`,
    `- Live state: ${inlineCode(JSON.stringify(liveState))}`,
  ].join("\n");
}

/**
 * Position first, then size: x 8, y 16, w 120 and h 32 give "8, 16, 120×32".
 */
const placeText = ({ rect }: PreviewElement) => `${rect.x}, ${rect.y}, ${rect.w}×${rect.h}`;

const sourceText = ({ source }: ElementContext) =>
  source ? fenced(JSON.stringify(source, null, 2), "json") : "No runtime source hint was available.";

function areaBlocks({ rect, elements }: NonNullable<CapturedSelection["region"]>, container: ElementContext): string[] {
  const lines = elements.map(
    (element, index) =>
      `${index + 1}. ${inlineCode(element.selector)} · ${elementLabel(element)} · ${placeText(element)}`,
  );
  // With no elements inside, `lines` joins to an empty string and the note about the container
  // takes its place. The box is rounded, so an x of 1.4 is written as 1.
  return [
    "## Selected area",
    "The person dragged a box over this area of the page; it is outlined in the screenshot. Use it for spacing, " +
      "alignment and layout across the elements, not only within one.",
    `- Box (viewport): ${Math.round(rect.x)}, ${Math.round(rect.y)}, ${sizeText(rect)}`,
    `### Elements inside the area (${elements.length})`,
    lines.join("\n") || "- No whole element lies inside the box; see the container.",
    "## Container of the area",
    ...elementSection(container, CONTAINER_HTML_MAX),
  ];
}

function elementsBlocks(contexts: readonly ElementContext[]): string[] {
  // Equal shares keep the total bounded: 3 elements get 8,000 characters each, 5 get 4,800. What a
  // short element leaves over does not go to the others.
  const share = Math.floor(ELEMENTS_HTML_MAX / contexts.length);
  return [
    "## Selected elements",
    "The numbers match the numbered outlines in the screenshot.",
    ...contexts.flatMap((context, index) => [
      `### ${index + 1}. ${elementLabel(context.element, context.sourceStack)}`,
      ...elementSection(context, share),
    ]),
  ];
}

function elementSection(context: ElementContext, htmlMax: number): string[] {
  const { outerHtml } = context;
  // The cut can fall in the middle of a tag, and the ellipsis comes on top of `htmlMax`. HTML of
  // exactly `htmlMax` characters stays whole.
  const html = outerHtml.length > htmlMax ? `${outerHtml.slice(0, htmlMax)}…` : outerHtml;
  return [elementFacts(context), sourceText(context), fenced(html, "html")];
}

function issueBlocks(issues: PageIssues): string[] {
  // An empty list still yields a line, so both headings stay and an agent can tell "none" from
  // "not looked at".
  const list = (lines: readonly string[]) =>
    lines.map((line) => `- ${line}`).join("\n") || "- None captured near selection time.";
  return ["## Errors near selection time", "### Console", list(issues.console), "### Network", list(issues.network)];
}
