import { agentElementName } from "../page/element-names.ts";
import { agentFindElement } from "../page/find-element.ts";
import { agentTidy, elementsBelow, isElement } from "../page/nodes.ts";
import { agentElementVisible } from "../page/visibility.ts";
import type { Step, StepResult } from "./step.ts";
import { waitFor, within } from "./wait-for.ts";

const TEXTS = "button, a[href], h1, h2, h3, [role], td, li, span, p";
const TEXTS_MAX = 5;
const TEXT_MAX = 60;
const EXCERPT_MAX = 300;

/** Waits until the page, or a part of it, shows a text or no longer does. */
export async function checkText(step: Step<"assert">, signal: AbortSignal): Promise<StepResult> {
  const { text, selector, present = true } = step;
  const time = within(step.ms, { otherwise: 9_000, min: 200, max: 20_000 });
  const expected = agentTidy(text).toLowerCase();
  const isMet = () => {
    const region = regionOf(selector);
    return region && shownText(region).toLowerCase().includes(expected) === present;
  };
  if (await waitFor(isMet, time, signal)) return { detail: `${present ? "Found" : "Did not find"} text "${text}"` };
  const failure = `assert failed after ${time}ms: expected to ${present ? "" : "not "}find text "${text}"`;
  throw new Error(present ? `${failure}. ${explainMiss(expected, regionOf(selector))}` : failure);
}

/** What the page shows instead, so that the agent does not ask the same again. */
function explainMiss(expected: string, region: Element | undefined): string {
  if (!region) return "";
  const words = expected.split(" ").filter((word) => word.length > 2);
  const similar = new Set<string>();
  for (const element of region.querySelectorAll(TEXTS)) {
    if (similar.size === TEXTS_MAX) break;
    if (!agentElementVisible(element)) continue;
    const name = agentElementName(element).slice(0, TEXT_MAX);
    if (words.some((word) => name.toLowerCase().includes(word))) similar.add(name);
  }
  if (similar.size > 0) {
    return `Closest text actually on the page: ${Array.from(similar, (name) => `"${name}"`).join(" / ")}.`;
  }
  return `Nothing similar is on the page. It currently reads: "${shownText(region).slice(0, EXCERPT_MAX)}…". Do not re-run the same assert — take a fresh outline and check what the action produced.`;
}

const regionOf = (selector: string | undefined): Element | undefined =>
  selector ? agentFindElement(selector, true)[0] : document.body;

/** As a person reads it, in one line. What stands in open shadow roots comes last. */
export function shownText(element: Element): string {
  const roots = [element, ...elementsBelow(element)].flatMap(({ shadowRoot }) => shadowRoot ?? []);
  const inside = roots.flatMap((root) => Array.from(root.childNodes, drawnTextOf));
  return agentTidy([drawnTextOf(element), ...inside].join(" "));
}

/** Drawings have no rendered text. */
function drawnTextOf(node: Node): string | null {
  if (isElement(node) && node.matches("script, style, template")) return "";
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden is not what the agent asks for.
  return (node as Partial<HTMLElement>).innerText ?? node.textContent;
}
