/*
 * Describes one element by its identity, attributes, text, place on the screen, selector and
 * ancestors. The description hands out uids for the element and its ancestors, so a later call can
 * name any of them. Text and attributes pass the redaction rules first, and each has its own limit
 * of length.
 */
import type { PageRect, PreviewElement } from "#shared/preview-element.ts";
import { uidFor } from "../core/element-uids.ts";
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { agentTidy, childElementsOf, idOf, isElement, isText, lastingIdOf, outerElementOf, tagOf } from "./nodes.ts";
import { isSensitiveField, REDACTED, sanitizedAttributeValue } from "./redaction.ts";

const ATTRIBUTE_MAX = 500;
const TEXT_MAX = 200;
const SELECTOR_STEPS = 6;

/** What the window is told about an element that the person points at. */
export function describeElement(element: Element): PreviewElement {
  const isSensitive = isSensitiveField(element);
  const attributes = element.getAttributeNames().map((name) => {
    // The value is cleaned before it is cut, so the redaction sees all of it. A longer value ends
    // up as 500 characters and "…".
    const value = sanitizedAttributeValue(element, name, element.getAttribute(name) ?? "");
    return [name, value.length > ATTRIBUTE_MAX ? `${value.slice(0, ATTRIBUTE_MAX)}…` : value];
  });
  return {
    uid: uidFor(element),
    tag: tagOf(element),
    id: idOf(element),
    classList: Array.from(element.classList),
    attributes: Object.fromEntries(attributes) as Record<string, string>,
    text: isSensitive ? REDACTED : agentTidy(element.textContent).slice(0, TEXT_MAX),
    readableText: isSensitive ? REDACTED : readableTextOf(element, TEXT_MAX),
    rect: rectOf(element),
    selector: buildSelector(element),
    ancestors: ancestorsOf(element).map(uidFor),
  };
}

/** The element's text as a person reads it, with blanks between what stands in separate elements. */
function readableTextOf(element: Element, max: number): string {
  const pieces: string[] = [];
  // Counts each piece plus the blank that will follow it: "Total", "12" and "Go" make 6, 9 and 12.
  // The last piece may overshoot the limit, hence the final slice.
  let length = 0;
  const read = (parent: Element): void => {
    for (const node of parent.childNodes) {
      if (length >= max) return;
      if (isText(node)) {
        const text = agentTidy(node.data);
        if (text === "") continue;
        pieces.push(text);
        length += text.length + 1;
      } else if (isElement(node) && !isUnreadable(node)) read(node);
    }
  };
  read(element);
  return pieces.join(" ").slice(0, max);
}

/**
 * Tested for what stands below the element, not for the element itself, whose own sensitivity
 * describeElement has checked before.
 */
const isUnreadable = (element: Element) =>
  element.matches("script, style, template") || isSensitiveField(element) || isTarnOwnedNode(element);

/** A CSS selector by which the element is found again as long as the page keeps its shape. */
function buildSelector(element: Element): string {
  const id = lastingIdOf(element);
  if (id) return `#${CSS.escape(id)}`;
  const steps: string[] = [];
  // Goes from the element outwards, putting each step in front. It stops below the html element or
  // after six steps, so for a deeply nested element the path starts at some inner ancestor. For
  // the html element itself it is "".
  for (let at: Element | null = element; at && steps.length < SELECTOR_STEPS; at = at.parentElement) {
    if (at === document.documentElement) break;
    steps.unshift(selectorStep(at));
  }
  return steps.join(" > ");
}

function selectorStep(element: Element): string {
  const { localName, parentElement } = element;
  const classes = Array.from(element.classList).slice(0, 2);
  // Compares tag names alone, as nth-of-type does, which ignores classes. The number starts at 1
  // and is left out when no sibling shares the tag.
  const alike = parentElement ? childElementsOf(parentElement).filter((child) => child.localName === localName) : [];
  const place = alike.length > 1 ? `:nth-of-type(${alike.indexOf(element) + 1})` : "";
  return [tagOf(element), ...classes.map(CSS.escape)].join(".") + place;
}

function rectOf(element: Element): PageRect {
  // These are viewport coordinates, so they change when the page scrolls.
  const { x, y, width, height } = element.getBoundingClientRect();
  return {
    x: Math.round(x),
    y: Math.round(y),
    w: Math.round(width),
    h: Math.round(height),
  };
}

function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  // Steps out of shadow roots too. The outermost element comes first, and the element itself is
  // not in the list.
  for (let at = outerElementOf(element); at; at = outerElementOf(at)) ancestors.unshift(at);
  return ancestors;
}
