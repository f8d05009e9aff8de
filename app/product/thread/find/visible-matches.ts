import { findTextRanges } from "#kit/find/text-ranges.ts";
import type { SearchDocument } from "./find-index.ts";

const ENTRY = '[data-testid^="run-"], [data-testid^="thread-message-"]';

/** Where a document is drawn, if it is. */
export function elementOf(root: ParentNode, { scope, selectors, diagram }: SearchDocument): HTMLElement | null {
  const around = root.querySelector<HTMLElement>(scope);
  if (!around) return null;
  for (const selector of selectors) {
    const element = selector === "" ? around : around.querySelector<HTMLElement>(selector);
    if (!element) continue;
    const diagrams = diagram === undefined ? [] : element.querySelectorAll<HTMLElement>("[data-testid=mermaid]");
    return diagrams[diagram!] ?? element;
  }
  return null;
}

/** The matches within an element, but for what reads as no text and for pieces of the transcript inside it. */
export const rangesIn = (element: Element, pattern: RegExp, limit?: number): Range[] =>
  findTextRanges(element, pattern, {
    ...(limit !== undefined && { limit }),
    accepts: (inner) => !inner.hasAttribute("data-thread-find-skip") && !inner.matches(ENTRY),
  });

type ScanOptions = {
  /** The transcript, whose children are its pieces. */
  root: HTMLElement;
  /** What scrolls. */
  container: HTMLElement;
  /** Those in which something was found, in their order. */
  documents: readonly SearchDocument[];
  pattern: RegExp;
  limit: number;
};

/** The matches around what the reader sees: half a screen further than the view, up to a number of them. */
export function scanVisibleMatches({ root, container, documents, pattern, limit }: ScanOptions): Range[] {
  const view = container.getBoundingClientRect();
  const margin = view.height / 2;
  const isNear = ({ top, bottom }: DOMRect) => top < view.bottom + margin && bottom > view.top - margin;
  const visible = new Set(
    [...root.children]
      .filter((child) => child.matches(ENTRY) && isNear(child.getBoundingClientRect()))
      .map((child) => child.getAttribute("data-testid")!.replace(/^(?:run|thread-message)-/, "")),
  );
  const elements = new Set<Element>();
  for (const document of documents) {
    const element = visible.has(document.entryId) ? elementOf(root, document) : null;
    if (element && isNear(element.getBoundingClientRect())) elements.add(element);
  }
  const ranges: Range[] = [];
  for (const element of elements) {
    if (ranges.length >= limit) break;
    let around = element.parentElement;
    while (around && !elements.has(around)) around = around.parentElement;
    if (!around) ranges.push(...rangesIn(element, pattern, limit - ranges.length));
  }
  return ranges;
}
