/*
 * Finds the words that label a form field, trying aria-labelledby first, then the labels the
 * browser has linked, then a label that merely stands nearby. An empty result at one stage leads
 * to the next, and "" means that none was found.
 */
import { FIELDS } from "./element-roles.ts";
import { agentTidy, isBefore } from "./nodes.ts";

const NEAR_LEVELS = 3;

/** What the page calls a field. */
export function agentLabelText(field: Element): string {
  const named = (field.getAttribute("aria-labelledby") ?? "").split(/\s+/).map((id) => document.getElementById(id));
  return (
    agentTidy(named.map(textOf).join(" ")) ||
    Array.from((field as HTMLInputElement).labels ?? [], textOf).find(Boolean) ||
    agentNearbyLabelText(field)
  );
}

/** Some kits put a label beside its field without linking the two. */
function agentNearbyLabelText(field: Element): string {
  for (const ancestor of nearAncestorsOf(field)) {
    // With a second field inside, the label might belong to that one.
    if (ancestor.querySelectorAll(FIELDS).length !== 1) continue;
    // Reversed, so the closest label before the field is tried first.
    const labels = Array.from(ancestor.querySelectorAll("label")).reverse();
    const text = labels
      .filter((label) => isBefore(label, field))
      .map(textOf)
      .find(Boolean);
    if (text) return text;
  }
  return "";
}

export function nearAncestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  for (let at = element.parentElement; at && ancestors.length < NEAR_LEVELS; at = at.parentElement) ancestors.push(at);
  return ancestors;
}

const textOf = (element: Element | null) => agentTidy(element?.textContent);
