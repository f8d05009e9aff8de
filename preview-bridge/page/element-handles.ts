import { agentAriaName, agentElementName } from "./element-names.ts";
import { agentElementRole } from "./element-roles.ts";
import { nearAncestorsOf } from "./field-labels.ts";
import { agentTidy, lastingIdOf, tagOf } from "./nodes.ts";

const NAME_MAX = 60;
const SECTION_MAX = 40;
const TITLES = "h1, h2, h3, h4, h5, h6, legend, label";
const TEST_ATTRIBUTES = ["data-testid", "data-test-id", "data-test"];

/** A selector for the element that outlives the next change of the page; "" for none. */
export function agentAriaHandle(element: Element): string {
  const attribute = TEST_ATTRIBUTES.find((name) => element.getAttribute(name));
  if (attribute) return `[${attribute}="${element.getAttribute(attribute)}"]`;
  const id = lastingIdOf(element);
  if (id && !id.startsWith("__tarn")) return `#${id}`;
  const role = agentElementRole(element);
  const name = role && agentAriaName(element);
  return name && roleSelector(role, name);
}

export const roleSelector = (role: string, name: string): string =>
  `role=${role}[name="${agentTidy(name).slice(0, NAME_MAX).replaceAll('"', "")}"]`;

/** What the part of the page is called in which a control without a name stands: by its heading, or else by a label. */
export function agentEnclosingLabel(element: Element): string {
  for (const ancestor of nearAncestorsOf(element)) {
    let label = "";
    const before = document.createTreeWalker(ancestor, NodeFilter.SHOW_ELEMENT);
    before.currentNode = element;
    // From the element back, since further up stand the titles of other parts.
    while (before.previousNode()) {
      const title = before.currentNode as Element;
      if (!title.matches(TITLES)) continue;
      const name = agentElementName(title).slice(0, SECTION_MAX).replaceAll('"', "");
      if (name && tagOf(title) !== "label") return name;
      label ||= name;
    }
    if (label) return label;
  }
  return "";
}
