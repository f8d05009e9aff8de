import {
  type ElementContext,
  elementContextSchema,
  type PageRect,
  type PreviewElement,
} from "#shared/preview-element.ts";

/** What the person pointed at, with all that an agent needs to find it in the source. */
export type CapturedSelection = {
  /** The element, or what lies around the area. */
  primary: ElementContext;
  /** The other elements, as they were picked. */
  others: readonly ElementContext[];
  region: { rect: PageRect; elements: readonly PreviewElement[] } | null;
};

/** What went wrong in the page shortly before, one line each. */
export type PageIssues = { console: readonly string[]; network: readonly string[] };

export const sizeText = ({ w, h }: PageRect): string => `${Math.round(w)}×${Math.round(h)}`;

/** What the page says of an element. A page can't write lines of its own around it, where the person's words stand. */
export function readElementContext(data: unknown): ElementContext {
  const context = elementContextSchema.parse(data);
  const { page, element } = context;
  return {
    ...context,
    page: { ...page, url: new URL(page.url).href, title: oneLine(page.title) },
    element: { ...element, text: oneLine(element.text), readableText: oneLine(element.readableText) },
  };
}

const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();
