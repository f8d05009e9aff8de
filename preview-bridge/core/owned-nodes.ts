/** Whether the bridge itself drew this node into the page: every such element, or its parent, has an id that says so. */
export function isTarnOwnedNode(node: Node): boolean {
  return hasOwnId(node) || hasOwnId(node.parentElement);
}

function hasOwnId(node: Node | null): boolean {
  // A form's field named "id" would stand in the property's place.
  return node instanceof Element && (node.getAttribute("id")?.startsWith("__tarn") ?? false);
}
