/*
 * Turns an agent's selector into elements. A prefix decides the way: ref= looks up a number from
 * the outline, text= and role= search the body including open shadow roots, and anything else goes
 * to the browser as CSS. Apart from refs, the matches are filtered by visibility and leave out
 * nodes that Tarn owns.
 */
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { agentAriaName, agentElementName } from "./element-names.ts";
import { agentResolveRef } from "./element-references.ts";
import { agentElementRole } from "./element-roles.ts";
import { agentNoMatchHints, agentSelectorGrammar } from "./lookup-hints.ts";
import { drawnNodesOf, elementsBelow, isElement } from "./nodes.ts";
import { agentElementVisible } from "./visibility.ts";

/**
 * The name may stand in double quotes, single quotes or none, which fill groups 2, 3 and 4 in
 * turn.
 */
const ROLE_SELECTOR = /^role=([\w-]+)(?:\[name=(?:"([^"]*)"|'([^']*)'|([^\]]*))\])?$/;

/** The element that an agent names, or everything that it names. Without `all`, to find nothing is an error that helps. */
export function agentFindElement(selector: string, all: true, includeHidden?: boolean): Element[];
export function agentFindElement(selector: string, all?: false, includeHidden?: boolean): Element;
export function agentFindElement(selector: string, all = false, includeHidden = false): Element | Element[] {
  const wanted = selector.trim();
  if (wanted === "") throw new Error("selector is required");
  const found = matchesOf(wanted, includeHidden);
  // An empty list is a valid answer here, though a bad selector or a stale ref still throws.
  if (all) return found;
  if (found[0]) return found[0];
  const hints = agentNoMatchHints(wanted).map((hint) => `\n  - ${hint}`);
  throw new Error(`no visible element matched: ${wanted}${hints.join("")}`);
}

function matchesOf(selector: string, includeHidden: boolean): Element[] {
  const reference = /^ref=(\d+)$/.exec(selector);
  // A ref skips the candidate test, so it also reaches a hidden element.
  if (reference) return [agentResolveRef(Number(reference[1]))];
  const isCandidate = (element: Element) =>
    !isTarnOwnedNode(element) && (includeHidden || agentElementVisible(element));
  if (selector.startsWith("text=")) return withText(selector.slice("text=".length), isCandidate);
  if (selector.startsWith("role=")) return withRole(selector, isCandidate);
  try {
    return Array.from(document.querySelectorAll(selector)).filter(isCandidate);
  } catch {
    throw new Error(`invalid CSS selector: ${selector}. ${agentSelectorGrammar(selector)}`);
  }
}

/** The innermost elements that carry the text, not the card or the page around them. */
function withText(quoted: string, isCandidate: (element: Element) => boolean): Element[] {
  // Takes off one pair of matching quotes: "Save" in quotes becomes save, while a lone quote
  // remains part of the text.
  const text = quoted
    .trim()
    .replace(/^(["'])(.*)\1$/s, "$2")
    .toLowerCase();
  // An element is asked about for itself and again as its parent's child. Working out a name can
  // read rendered text, which is slow, so each answer is kept.
  const known = new Map<Element, boolean>();
  const carries = (element: Element): boolean => {
    const isCarrier = known.get(element) ?? agentElementName(element).toLowerCase().includes(text);
    known.set(element, isCarrier);
    return isCarrier;
  };
  // For text=pay in a div around a b with "Pay", both carry the text, but the div drops out
  // because its visible child does too. A hidden child does not displace its parent, even when
  // hidden elements are included.
  return inBody().filter(
    (element) =>
      !element.matches("script, style, template, noscript") &&
      isCandidate(element) &&
      carries(element) &&
      !drawnNodesOf(element).some((child) => isElement(child) && agentElementVisible(child) && carries(child)),
  );
}

function withRole(selector: string, isCandidate: (element: Element) => boolean): Element[] {
  const parts = ROLE_SELECTOR.exec(selector);
  if (!parts) throw new Error(`invalid role selector: ${selector}`);
  const role = parts[1]!.toLowerCase();
  const name = (parts[2] ?? parts[3] ?? parts[4] ?? "").toLowerCase();
  // The outline names some controls by what no text shows, and offers these names here, without their quotes.
  const isNamed = (element: Element) =>
    agentElementName(element).toLowerCase().includes(name) ||
    agentAriaName(element).replaceAll('"', "").toLowerCase().includes(name);
  // The role is compared exactly and first, since it is cheap to read, and the name, a substring,
  // last. An empty name accepts any element with the role.
  return inBody().filter(
    (element) => agentElementRole(element) === role && isCandidate(element) && (name === "" || isNamed(element)),
  );
}

const inBody = (): Element[] => (document.body ? elementsBelow(document.body) : []);
