/*
 * Describes a selection in two sizes: a fenced block with the details of the page and of what was
 * chosen, and a single line for a list. Both tell three cases apart: an area, one element, or
 * several elements. An area goes first, whatever else was picked.
 */
import { fenced, inlineCode } from "../../fenced.ts";
import { type CapturedSelection, sizeText } from "./selection.ts";

/** What goes with a question about the selection. */
export function selectionSummaryBlock({ primary, others, region }: CapturedSelection): string {
  const { page, element, source, outerHtml } = primary;
  const isElement = !region && others.length === 0;
  const kind = region ? "area" : isElement ? "element" : "elements";
  // The elements of an area stand for themselves: `primary` is only what lies around them, so it
  // isn't listed. Without an area it is the first of those chosen.
  const chosen = region ? region.elements : [element, ...others.map((other) => other.element)];
  const lines = [
    `Page: ${page.title || "(untitled)"}`,
    `URL: ${page.url}`,
    ...(region ? [`Area: ${sizeText(region.rect)}`] : []),
    ...(isElement
      ? [`Selector: ${element.selector}`, ...(source ? [`Source: ${JSON.stringify(source)}`] : []), "", outerHtml]
      : chosen.map(({ selector }, index) => `${index + 1}. ${selector}`)),
  ];
  return `## Selected preview ${kind}\n\n${fenced(lines.join("\n"), "text")}`;
}

export function selectionOneLiner({ primary, others, region }: CapturedSelection): string {
  const { page, element } = primary;
  const selector = inlineCode(element.selector);
  if (region) {
    // The position is rounded like the size, so 10.4, 19.6 reads as 10, 20.
    const { x, y } = region.rect;
    return `Area: ${sizeText(region.rect)} at ${Math.round(x)}, ${Math.round(y)} in ${selector} on ${page.url}`;
  }
  if (others.length === 0) return `Element: ${selector} on ${page.url}`;
  const selectors = [selector, ...others.map((other) => inlineCode(other.element.selector))];
  return `Elements: ${selectors.join(", ")} on ${page.url}`;
}
