/*
 * Writes a page, or the part a scope selects, as indented text with a line for each element worth
 * naming. The entry function picks a root, then one Outline walks the drawn tree, parents first,
 * so lines and new refs follow that order. The walk ends once its character budget or node count
 * is spent. A scope that finds nothing gives one line that says why, and does not throw.
 */
import { messageOf } from "../core/message-of.ts";
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { agentAriaHandle, agentEnclosingLabel } from "./element-handles.ts";
import { agentAriaName, agentAriaValue } from "./element-names.ts";
import { agentAssignRef, dropDeadRefs } from "./element-references.ts";
import { agentAriaRole, agentElementRole } from "./element-roles.ts";
import { agentFindElement } from "./find-element.ts";
import { drawnNodesOf, isElement, tagOf } from "./nodes.ts";
import { agentScrollAxes } from "./scrollports.ts";
import { agentElementVisible } from "./visibility.ts";

const ARIA_MAX_NODES = 4_000;
/**
 * Limits the indentation alone, to 40 spaces; the walk itself goes on deeper.
 */
const ARIA_MAX_DEPTH = 20;
const TEXT_MAX = 160;
const CONTROLS = "a[href], button, input, select, textarea, [role]";

/** The page for a reader who cannot see it: a line for each element that means something. */
export function agentAriaTree(budget: number, scope?: string): string {
  dropDeadRefs();
  let root: Element | null;
  try {
    root = scope ? agentFindElement(scope) : foreground();
  } catch (error) {
    return `- (aria_scope "${scope}" matched nothing: ${messageOf(error)})`;
  }
  const outline = new Outline(budget);
  try {
    if (root) outline.add(root, 0);
  } catch {
    // A page can make any reading fail. The lines until here still help.
  }
  return outline.text;
}

/** An open dialog comes before the dense page behind it. */
function foreground(): Element | null {
  const dialogs = Array.from(document.querySelectorAll('dialog[open], [aria-modal="true"]'));
  return dialogs.findLast((dialog) => agentElementVisible(dialog)) ?? document.body;
}

class Outline {
  readonly #lines: string[] = [];
  #left: number;
  #visited = 0;

  constructor(budget: number) {
    this.#left = budget;
  }

  get text(): string {
    const more = "- … (outline truncated; scope with a selector or read the HTML)";
    return [...this.#lines, ...(this.#visited >= ARIA_MAX_NODES ? [more] : [])].join("\n");
  }

  add(element: Element, depth: number): void {
    if (this.#visited >= ARIA_MAX_NODES || this.#left <= 0) return;
    if (isTarnOwnedNode(element) || element.matches("script, style, head, noscript")) return;
    // Counted before the display check: a hidden element costs one visit, and what is inside it
    // none.
    this.#visited += 1;
    const style = getComputedStyle(element);
    if (style.display === "none") return;
    // An element that is not visible gets no line, yet its children are still walked, since a
    // child can show where its parent has no size.
    const isShown = agentElementVisible(element, style);
    const isLabel = isShown && labelsShownField(element);
    // Without a control inside, the label's whole subtree is skipped; with one, only the label's
    // own line is.
    if (isLabel && !element.querySelector(CONTROLS)) return;
    const line = isShown && !isLabel ? lineOf(element, style) : "";
    if (line) this.#write("  ".repeat(Math.min(depth, ARIA_MAX_DEPTH)) + line);
    // Children of an element without a line take its place, at its own depth.
    for (const child of drawnNodesOf(element).filter(isElement)) this.add(child, line ? depth + 1 : depth);
  }

  #write(line: string): void {
    // add() has checked that #left is above zero, so this slice cannot count from the end. With 10
    // left, a line of 12 is cut to 10 and #left becomes 10 - 13 = -3, which stops the walk.
    this.#lines.push(line.slice(0, this.#left));
    this.#left -= line.length + 1;
  }
}

/** Such a label's words stand in the line of its field. */
function labelsShownField(element: Element): boolean {
  const field = element.matches("label[for]") && (element as HTMLLabelElement).control;
  return Boolean(field) && agentElementVisible(field as Element);
}

function lineOf(element: Element, style: CSSStyleDeclaration): string {
  const role = agentAriaRole(element);
  const name = agentAriaName(element);
  const axes = agentScrollAxes(element, style);
  const isText = role === "" || role === "text";
  if (isText && !name && !axes) return "";
  const value = agentAriaValue(element);
  const handle = agentAriaHandle(element);
  // Only a nameless element that is not plain text needs its surroundings to tell it apart.
  const section = isText || name ? "" : agentEnclosingLabel(element);
  return [
    `- ${role || "text"}`,
    name && `"${name.slice(0, TEXT_MAX)}"`,
    value && `[value="${value.slice(0, TEXT_MAX)}"]`,
    role === "heading" && `[level=${/^h([1-6])$/.exec(tagOf(element))?.[1] ?? "?"}]`,
    handle,
    (agentElementRole(element) || axes) && `ref=${agentAssignRef(element)}`,
    section && `[in "${section}"]`,
    element.matches(':disabled, [aria-disabled="true"]') && "[disabled]",
    element.matches('input:checked, [aria-checked="true"]') && "[checked]",
    axes && `[scrollable: ${axes} — scroll it to reach the rest]`,
  ]
    .filter(Boolean)
    .join(" ");
}
