/*
 * Builds a short phrase for an element, such as "Save" button in Toolbar, out of a name, a kind
 * and a component. The name and the component are left out when none is found, while the kind has
 * a fallback for tags it has no word for.
 */
import type { ElementContext, PreviewElement } from "#shared/preview-element.ts";

const KINDS: Readonly<Record<string, string>> = {
  a: "link",
  article: "article",
  aside: "sidebar",
  button: "button",
  dialog: "dialog",
  footer: "footer",
  form: "form",
  h1: "heading",
  h2: "heading",
  h3: "heading",
  h4: "heading",
  h5: "heading",
  h6: "heading",
  header: "header",
  img: "image",
  label: "label",
  li: "list item",
  main: "main area",
  nav: "navigation",
  ol: "list",
  p: "paragraph",
  section: "section",
  select: "choice",
  svg: "icon",
  table: "table",
  td: "cell",
  textarea: "text field",
  th: "column heading",
  tr: "row",
  ul: "list",
  video: "video",
};
const NAME_MAX = 40;

/** What a person would call the element. */
export function elementLabel(element: PreviewElement, sourceStack: ElementContext["sourceStack"] = []): string {
  const { attributes, readableText } = element;
  // The first candidate that still has text after trimming wins, so an `aria-label` of spaces
  // gives way to the readable text, and so does one that reads `[redacted]`.
  const name = [
    attributes["aria-label"],
    readableText,
    attributes["title"],
    attributes["placeholder"],
    attributes["alt"],
  ]
    .map((candidate) => (candidate ?? "").replace(/\s+/g, " ").trim())
    .find((candidate) => candidate && candidate !== "[redacted]");
  // A name of 41 characters keeps its first 39 and gets the ellipsis, which makes 40; one of
  // exactly 40 stays whole.
  const short = name && name.length > NAME_MAX ? `${name.slice(0, NAME_MAX - 1)}…` : name;
  const component = sourceStack.find((entry) => entry.component)?.component;
  const label = `${short ? `"${short}" ` : ""}${kindOf(element)}${component ? ` in ${component}` : ""}`;
  return label.replace(/\s+/g, " ");
}

function kindOf({ tag, attributes }: PreviewElement): string {
  if (tag !== "input") return KINDS[tag] ?? `<${tag}>`;
  // An empty type counts as a missing one, and both give "text field".
  const type = (attributes["type"] || "text").toLowerCase();
  return type === "checkbox" || type === "radio" ? type : `${type} field`;
}
