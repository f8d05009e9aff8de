import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { isElement, isText, tagOf } from "./nodes.ts";
import { isSensitiveField, REDACTED, sanitizedAttributeValue } from "./redaction.ts";

const NODES_MAX = 160;
const DEPTH_MAX = 8;
const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

/** The element's markup without secrets. It ends where the budget of characters does, be it inside a tag. */
export function sanitizedOuterHtml(element: Element, budget: number): string {
  let html = "";
  let nodes = 0;
  const write = (text: string) => {
    html += text.slice(0, budget - html.length);
  };
  const visit = (node: Node, depth: number): void => {
    if (html.length >= budget || nodes >= NODES_MAX || isTarnOwnedNode(node)) return;
    nodes += 1;
    if (isText(node)) write(escaped(node.data));
    if (!isElement(node)) return;
    const tag = tagOf(node);
    write(`<${tag}`);
    for (const name of node.getAttributeNames()) {
      write(` ${name}="${escaped(sanitizedAttributeValue(node, name, node.getAttribute(name) ?? ""))}"`);
    }
    write(">");
    if (tag === "script" || tag === "style" || isSensitiveField(node)) write(REDACTED);
    else if (depth < DEPTH_MAX) for (const child of node.childNodes) visit(child, depth + 1);
    else if (node.hasChildNodes()) write("…");
    write(`</${tag}>`);
  };
  visit(element, 0);
  return html;
}

const escaped = (text: string) => text.replace(/[&<>"]/g, (character) => ENTITIES[character]!);
