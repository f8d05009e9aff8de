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
  elementType?: unknown;
  /** What a component that is loaded late came to. */
  type?: unknown;
  _debugSource?: { fileName?: unknown; lineNumber?: unknown };
  /** Begins where the element was written. */
  _debugStack?: { stack?: unknown };
  /** The component whose code the element stands in; one that ran on the server tells its name, and its own owner. */
  _debugOwner?: ReactFiber;
  name?: unknown;
  owner?: ReactFiber;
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
  const react = fibers.map((key) => reactEntries(marks[key] as ReactFiber, max));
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

function reactEntries(fiber: ReactFiber, max: number): SourceEntry[] {
  // Around the element stand also what the framework adds, and components that were only given it to show.
  if (ownerOf(fiber)) return chainOf(fiber, ownerOf, max).map((link) => reactEntry(ownerOf(link), link));
  return chainOf(fiber, (link) => link.return, max).map((link) => reactEntry(link, link));
}

const ownerOf = ({ _debugOwner, owner }: ReactFiber) => _debugOwner ?? owner;

function reactEntry(component: ReactFiber | undefined, { _debugSource: source, _debugStack }: ReactFiber): SourceEntry {
  const file = textOf(source?.fileName) || fileIn(textOf(_debugStack?.stack));
  const line = source?.lineNumber;
  return {
    framework: "react",
    component: textOf(component?.name) || nameOf(component?.elementType) || nameOf(component?.type),
    ...(file && { file }),
    ...(typeof line === "number" && line !== 0 && { line }),
  };
}

/** Contexts have names as well, but draw nothing. */
function nameOf(type: unknown): string {
  const { displayName, name, render, type: inner } = (type ?? {}) as Record<string, unknown>;
  if (typeof type === "function") return textOf(displayName) || textOf(name);
  return render || inner ? textOf(displayName) || nameOf(render) || nameOf(inner) : "";
}

/** The source file that a stack begins in, where the page loads its source files one by one. The lines are others there. */
function fileIn(stack: string): string {
  const [, , written = ""] = stack.split("\n");
  return /https?:\/\/[^/]+(\/[^?#:]+\.[jt]sx)\b/.exec(written)?.[1] ?? "";
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
