/*
 * Writes the advice that goes with a failed lookup. It tells of matches that are not rendered, of
 * visible controls with similar names, of regions that can be scrolled, and of the selector forms
 * that work here. The first three appear when there is something to say, while the grammar closes
 * every list.
 */
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { roleSelector } from "./element-handles.ts";
import { agentElementName } from "./element-names.ts";
import { agentElementRole } from "./element-roles.ts";
import { agentScrollportHandles } from "./scrollports.ts";
import { agentElementVisible } from "./visibility.ts";

const NEAR_CONTROLS = 5;
const CONTROLS = "button, a[href], input, select, textarea, [role]";
const OTHER_SYNTAX = /:has-text\(|>>|\bnth=|:text\(|:visible\b/;

/** What may help an agent whose selector found nothing. */
export function agentNoMatchHints(selector: string): string[] {
  // Text and role selectors are not CSS, so there is nothing to count for them.
  const hidden = /^(?:text|role)=/.test(selector) ? 0 : countMatches(selector);
  const controls = closestControls(selector);
  const scrollports = agentScrollportHandles();
  return [
    hidden > 0 &&
      `${hidden} element(s) DO match this selector but none are rendered (display:none, zero size, or a menu/panel that is still closed) — open or reveal it first.`,
    controls.length > 0 && `Closest visible controls: ${controls.join("  |  ")}`,
    scrollports.length > 0 &&
      `This page has scrollable regions (${scrollports.join(", ")}). Content inside one can be outside its rendered range — and a virtualized list does not render it at all until you scroll. Scroll the region, then retry: { kind: "scroll", selector: "<the region>", to: "bottom" } (or "right" for a wide table).`,
    agentSelectorGrammar(selector),
  ].filter((hint) => hint !== false);
}

/** How elements are named here, for an agent that is used to another way. */
export function agentSelectorGrammar(selector: string): string {
  const other = OTHER_SYNTAX.test(selector) ? "That is Playwright syntax, which this preview does not support. " : "";
  return `${other}Supported: ref=12 (from the page outline — the most reliable), any CSS selector, text="Some label" (case-insensitive substring), or role=button[name="Submit"]. For a match this vocabulary cannot express, use an { kind: "evaluate" } step.`;
}

function countMatches(selector: string): number {
  try {
    return Array.from(document.querySelectorAll(selector)).filter((element) => !isTarnOwnedNode(element)).length;
  } catch {
    return 0; // A selector that the page refuses is explained by the grammar.
  }
}

function closestControls(selector: string): string[] {
  // Words of three or more characters that start with a letter: #save-btn gives save and btn,
  // while the "as" of "Save as" is too short. Without such a word nothing can be compared.
  const words = selector.toLowerCase().match(/[a-z][a-z0-9]{2,}/g) ?? [];
  // Controls that yield the same selector are listed once and use up one of the five places.
  const found = new Set<string>();
  if (words.length === 0) return [];
  for (const element of document.querySelectorAll(CONTROLS)) {
    if (found.size >= NEAR_CONTROLS) break;
    if (isTarnOwnedNode(element) || !agentElementVisible(element)) continue;
    const name = agentElementName(element).toLowerCase();
    // One shared word is enough, so the words of the syntax, like "role" and "name", can match a
    // control as well.
    if (words.some((word) => name.includes(word))) {
      // The suggestion is itself a role selector, ready to be used for the next try.
      found.add(roleSelector(agentElementRole(element) || "generic", agentElementName(element)));
    }
  }
  return Array.from(found);
}
