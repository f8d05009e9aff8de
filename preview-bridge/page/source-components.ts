import type { ElementContext, SourceEntry } from "#shared/preview-element.ts";
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { childElementsOf } from "./nodes.ts";
import { sanitizedAttributeValue } from "./redaction.ts";
import { truncateContext } from "./truncate-context.ts";

const CHAIN_MAX = 20;
const VALUE_MAX = 500;
const HINTS_MAX = 25;
const HINT_MAX = 300;
const SWEPT_MAX = 400;

// What the frameworks leave on the elements while an app is developed. Any of it may be missing or something else.
type VueInstance = {
  type?: { __file?: unknown; __name?: unknown; name?: unknown };
  parent?: VueInstance;
};
type ReactFiber = {
  elementType?: { displayName?: unknown; name?: unknown };
  _debugSource?: { fileName?: unknown; lineNumber?: unknown };
  return?: ReactFiber;
};

/** The components that drew the element, the nearest first. */
export function sourceStackFor(element: Element): SourceEntry[] {
  for (let at: Element | null = element; at; at = at.parentElement) {
    const stack = componentsOf(at, CHAIN_MAX);
    if (stack.length > 0) return stack;
  }
  return [];
}

/** Where to look for the element's source, if need be by an attribute that some tool left for that. */
export function sourceHintFor(element: Element, stack: readonly SourceEntry[]): ElementContext["source"] {
  if (stack[0]) return stack[0];
  const attribute = element.getAttributeNames().find((name) => /source|inspector|component|file/i.test(name));
  if (attribute === undefined) return null;
  const value = sanitizedAttributeValue(element, attribute, element.getAttribute(attribute) ?? "");
  return { framework: "dom", attribute, value: truncateContext(value, VALUE_MAX) };
}

/** The files, or else the components, that drew the page. */
export function agentSourceHints(): string[] {
  const hints = new Set<string>();
  let swept = 0;
  const sweep = (element: Element): void => {
    if (swept >= SWEPT_MAX || hints.size >= HINTS_MAX || isTarnOwnedNode(element)) return;
    swept += 1;
    const [own] = componentsOf(element, 1);
    if (own) hints.add(own.file ? own.file + (own.line ? `:${own.line}` : "") : own.component);
    for (const child of childElementsOf(element)) sweep(child);
  };
  try {
    if (document.body) sweep(document.body);
  } catch {
    // These are the insides of the page's framework. What was found until here still helps.
  }
  return Array.from(hints, (hint) => hint.slice(0, HINT_MAX));
}

function componentsOf(element: Element, max: number): SourceEntry[] {
  const marks = element as Element & Record<string, unknown>;
  const vue = chainOf(marks["__vueParentComponent"] as VueInstance, ({ parent }) => parent, max).map(vueEntry);
  const fibers = Object.keys(element).filter((key) => key.startsWith("__reactFiber$"));
  const react = fibers.map((key) => chainOf(marks[key] as ReactFiber, (fiber) => fiber.return, max).map(reactEntry));
  const found = [vue, ...react].map((entries) => entries.filter(({ component, file }) => component || file));
  return found.find((entries) => entries.length > 0) ?? [];
}

function chainOf<Link>(first: Link | null | undefined, next: (link: Link) => Link | null | undefined, max: number) {
  const chain: Link[] = [];
  for (let link = first; link && chain.length < max; link = next(link)) chain.push(link);
  return chain;
}

function vueEntry({ type }: VueInstance): SourceEntry {
  const file = textOf(type?.__file);
  const component = textOf(type?.__name) || textOf(type?.name) || file.split("/").at(-1)!;
  return { framework: "vue", component, ...(file && { file }) };
}

function reactEntry({ elementType, _debugSource: source }: ReactFiber): SourceEntry {
  const file = textOf(source?.fileName);
  const line = source?.lineNumber;
  return {
    framework: "react",
    component: textOf(elementType?.displayName) || textOf(elementType?.name),
    ...(file && { file }),
    ...(typeof line === "number" && line !== 0 && { line }),
  };
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
