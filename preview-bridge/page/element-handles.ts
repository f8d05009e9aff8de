import { agentAriaName, agentElementName } from "./element-names.ts";
import { agentElementRole } from "./element-roles.ts";
import { nearAncestorsOf } from "./field-labels.ts";
import { agentTidy, idOf, tagOf } from "./nodes.ts";

const NAME_MAX = 60;
const SECTION_MAX = 40;
const TITLES = "h1, h2, h3, h4, h5, h6, legend, label";
const TEST_ATTRIBUTES = ["data-testid", "data-test-id", "data-test"];

/** Ids that kits make up anew whenever they draw: gone by the time an agent uses them. */
const VOLATILE_ID =
  /^(?:pv_id_|headlessui-|radix-|reka-|mui-|el-id-|react-aria|ember\d|__BVID__|uid_|v-\d|:r[a-z0-9]+:)/i;

/** A selector for the element that outlives the next change of the page; "" for none. */
export function agentAriaHandle(element: Element): string {
  const attribute = TEST_ATTRIBUTES.find((name) => element.getAttribute(name));
  if (attribute) return `[${attribute}="${element.getAttribute(attribute)}"]`;
  const id = idOf(element);
  if (id && !id.startsWith("__tarn") && !VOLATILE_ID.test(id)) return `#${id}`;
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
