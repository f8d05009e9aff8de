import { agentElementRole, agentInteractiveRole, FIELDS } from "./element-roles.ts";
import { agentLabelText } from "./field-labels.ts";
import { agentTidy, childElementsOf, drawnNodesOf, isElement, isText, tagOf } from "./nodes.ts";
import { isSensitiveField, REDACTED } from "./redaction.ts";

const WRAPPED_TEXT_MAX_NODES = 40;
const WRAPPED_TEXT_MAX = 160;
const ICON_SCAN_NODES = 12;
const ICON_MAX = 40;

/** Where kits for tooltips keep what an icon without words does. */
const TOOLTIP_ATTRIBUTES = [
  "title",
  "data-pr-tooltip",
  "data-tooltip",
  "data-title",
  "data-bs-original-title",
  "data-tip",
];
const ICON_CLASS =
  /(?:^|\s)(?:i-(?:ph|mdi|heroicons|lucide|tabler|carbon)-|(?:pi|fa|bi|mdi|icon|ion)-)([a-z0-9-]{2,})/i;
/** Classes that look like an icon's name but tell its style. */
const ICON_STYLE = /^(?:solid|regular|light|thin|duotone|fill|bold|outline|filled|lg|sm|md|xs|xl|2x|3x|fw|spin)$/i;

/** The name that selectors compare with. It reads the rendered text, so it is not for every element of a page. */
export function agentElementName(element: Element): string {
  const name =
    agentTidy(element.getAttribute("aria-label")) ||
    agentTidy(element.getAttribute("title")) ||
    // biome-ignore lint/performance/useDomNodeTextContent: a person names what they see.
    agentTidy((element as HTMLElement).innerText) ||
    agentTidy(element.textContent) ||
    agentWrappedText(element) ||
    agentTidy(element.getAttribute("value"));
  return name || fieldName(element);
}

/** The name that the outline prints: never the words of everything inside. */
export function agentAriaName(element: Element): string {
  return (
    agentTidy(element.getAttribute("aria-label")) ||
    agentTidy(element.getAttribute("alt")) ||
    agentTooltipText(element) ||
    fieldName(element) ||
    ownText(element) ||
    (agentElementRole(element) && (agentWrappedText(element) || agentIconName(element)))
  );
}

export function agentTooltipText(element: Element): string {
  return TOOLTIP_ATTRIBUTES.map((name) => agentTidy(element.getAttribute(name))).find(Boolean) ?? "";
}

/** What a field holds now. */
export function agentAriaValue(element: Element): string {
  if (!element.matches(FIELDS) || element.matches("[type=checkbox i], [type=radio i]")) return "";
  return isSensitiveField(element) ? REDACTED : agentTidy((element as HTMLInputElement).value);
}

function fieldName(element: Element): string {
  if (!element.matches(FIELDS)) return "";
  return agentLabelText(element) || agentTidy(element.getAttribute("placeholder"));
}

const ownText = (element: Element) =>
  agentTidy(
    drawnNodesOf(element)
      .filter(isText)
      .map(({ data }) => data)
      .join(" "),
  );

/** The words inside a control, without those of the controls that it holds. */
export function agentWrappedText(element: Element): string {
  const pieces: string[] = [];
  let left = WRAPPED_TEXT_MAX_NODES;
  const read = (parent: Element): void => {
    for (const node of drawnNodesOf(parent)) {
      if (isText(node)) pieces.push(node.data);
      else if (isElement(node) && left > 0 && !agentInteractiveRole(node)) {
        left -= 1;
        read(node);
      }
    }
  };
  read(element);
  return agentTidy(pieces.join(" ")).slice(0, WRAPPED_TEXT_MAX);
}

/** What the icon of a control without words shows. */
export function agentIconName(element: Element): string {
  let left = ICON_SCAN_NODES;
  const find = (node: Element): string => {
    if (left === 0) return "";
    left -= 1;
    let name = ownIconName(node);
    for (const child of childElementsOf(node)) name ||= find(child);
    return name;
  };
  const name = find(element).replace(/[-_]+/g, " ").trim().slice(0, ICON_MAX);
  return name && `icon:${name}`;
}

function ownIconName(node: Element): string {
  const stated =
    agentTidy(node.getAttribute("aria-label")) || agentTooltipText(node) || agentTidy(node.getAttribute("data-icon"));
  if (stated) return stated;
  if (tagOf(node) === "title") return agentTidy(node.textContent);
  const icon = ICON_CLASS.exec(node.getAttribute("class") ?? "")?.[1] ?? "";
  return ICON_STYLE.test(icon) ? "" : icon;
}
