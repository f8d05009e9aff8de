const SVG = "http://www.w3.org/2000/svg";

type Value = string | number | boolean | null | undefined;
type Child = Node | string | null | undefined | false;

function fill<E extends Element>(element: E, attributes: Record<string, Value>, children: Child[]): E {
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== null && value !== undefined && value !== false) element.setAttribute(name, String(value));
  }
  element.append(...children.filter((child) => child !== null && child !== undefined && child !== false));
  return element;
}

/** An element with its attributes and what is in it. Attributes without a value are left out. */
export const html = <Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  attributes: Record<string, Value> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Name] => fill(document.createElement(name), attributes, children);

export const svg = <Name extends keyof SVGElementTagNameMap>(
  name: Name,
  attributes: Record<string, Value> = {},
  ...children: Child[]
): SVGElementTagNameMap[Name] => fill(document.createElementNS(SVG, name), attributes, children);

export type Target = string | Element | null | undefined;
export const find = (target: Target): Element | null =>
  typeof target === "string" ? document.querySelector(target) : (target ?? null);

/** A script element that describes what is to be drawn gives its place to it; any other element takes it in. */
export function place(drawn: Element, target: Element): void {
  if (target instanceof HTMLScriptElement) target.replaceWith(drawn);
  else target.replaceChildren(drawn);
}

export const reducedMotion = matchMedia("(prefers-reduced-motion: reduce)").matches;
