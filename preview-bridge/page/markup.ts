/*
 * Writes an element as markup with its secrets replaced, within limits on characters, nodes and
 * depth. One recursive walk appends to a shared string, and the page version runs the same walk
 * with wider limits, without scripts and styles.
 */
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { isElement, isText, tagOf } from "./nodes.ts";
import { isSensitiveField, REDACTED, sanitizedAttributeValue } from "./redaction.ts";

type Limits = { nodes: number; depth: number; without?: string };
/** Enough to recognise an element by. */
const ELEMENT: Limits = { nodes: 160, depth: 8 };
const PAGE: Limits = { nodes: Number.POSITIVE_INFINITY, depth: 500, without: "script, style" };
const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

/** The page's markup without secrets, scripts and styles. It says where it was cut. */
export function sanitizedPageHtml(budget: number): string {
  const html = sanitizedOuterHtml(document.documentElement, budget, PAGE);
  // The walk cannot exceed the budget, so reaching it is the sign of a cut. A page of exactly that
  // length gets the note too.
  if (html.length < budget) return html;
  return `${html}\n… (cut after ${budget} characters; an evaluate step can read the rest)`;
}

/** The element's markup without secrets. It ends where the budget of characters does, be it inside a tag. */
export function sanitizedOuterHtml(element: Element, budget: number, limits = ELEMENT): string {
  let html = "";
  let nodes = 0;
  const write = (text: string) => {
    // Once the budget is used up this adds nothing, so closing tags still to come are dropped.
    html += text.slice(0, budget - html.length);
  };
  const visit = (node: Node, depth: number): void => {
    if (html.length >= budget || nodes >= limits.nodes || isTarnOwnedNode(node)) return;
    // Text nodes count as well, so 160 nodes can mean far fewer elements.
    nodes += 1;
    if (isText(node)) write(escaped(node.data));
    if (!isElement(node) || (limits.without && node.matches(limits.without))) return;
    const tag = tagOf(node);
    write(`<${tag}`);
    for (const name of node.getAttributeNames()) {
      write(` ${name}="${escaped(sanitizedAttributeValue(node, name, node.getAttribute(name) ?? ""))}"`);
    }
    write(">");
    if (tag === "script" || tag === "style" || isSensitiveField(node)) write(REDACTED);
    else if (depth < limits.depth) for (const child of node.childNodes) visit(child, depth + 1);
    else if (node.hasChildNodes()) write("…");
    write(`</${tag}>`);
  };
  visit(element, 0);
  return html;
}

/**
 * A single pass, so the ampersand of a new entity is not escaped again.
 */
const escaped = (text: string) => text.replace(/[&<>"]/g, (character) => ENTITIES[character]!);
