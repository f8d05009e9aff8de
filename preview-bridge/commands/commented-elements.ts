import type { PageReader } from "../core/parts.ts";
import { describeElement } from "../page/element-description.ts";

const FLASH_MS = 5_000;
const OUTLINE = "3px solid rgb(99, 102, 241)";

type Comment = { url: string; selector: string; text: string };
type Flash = { before: string; applied: string; end: ReturnType<typeof setTimeout> };

/** Finds the elements that people commented on, and lights them up for a while. */
export class CommentedElements {
  readonly #reader: Pick<PageReader, "sanitizedCapturedUrl">;
  readonly #flashes = new WeakMap<HTMLElement, Flash>();

  constructor(reader: Pick<PageReader, "sanitizedCapturedUrl">) {
    this.#reader = reader;
  }

  show(comment: Comment): void {
    const element = this.#find(comment);
    if (!element) throw new Error("Selected element is unavailable in this session");
    element.scrollIntoView({ block: "center", inline: "center" });
    this.#flash(element);
  }

  #find({ url, selector, text }: Comment): HTMLElement | null {
    const isHere =
      URL.canParse(url) && this.#reader.sanitizedCapturedUrl(url) === this.#reader.sanitizedCapturedUrl(location.href);
    const [element, another] = isHere
      ? select(selector).filter((found) => isShown(found) && isSaidOf(found, text.trim()))
      : [];
    return another ? null : (element ?? null);
  }

  #flash(element: HTMLElement): void {
    const { style } = element;
    const current = this.#flashes.get(element);
    clearTimeout(current?.end);
    const before = current && style.outline === current.applied ? current.before : style.outline;
    style.outline = OUTLINE;
    // The browser writes it in its own way.
    const applied = style.outline;
    const end = setTimeout(() => {
      this.#flashes.delete(element);
      if (style.outline === applied) style.outline = before;
    }, FLASH_MS);
    this.#flashes.set(element, { before, applied, end });
  }
}

function select(selector: string): HTMLElement[] {
  try {
    return Array.from(document.querySelectorAll<HTMLElement>(selector));
  } catch {
    return []; // Pages give ids and classes that no selector was made for.
  }
}

const isShown = (element: Element) => element.getClientRects().length > 0;
/** Comments have the text without its secrets; older ones have all of it. It may have been cut at a blank. */
function isSaidOf(element: Element, saved: string): boolean {
  const { text, readableText } = describeElement(element);
  return [text, readableText].some((known) => known.trim() === saved);
}
