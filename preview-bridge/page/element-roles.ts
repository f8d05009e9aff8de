import { tagOf } from "./nodes.ts";

const INTERACTIVE_ROLES = [
  "button",
  "link",
  "textbox",
  "combobox",
  "checkbox",
  "radio",
  "menuitem",
  "menuitemcheckbox",
  "menuitemradio",
  "tab",
  "option",
  "switch",
  "slider",
  "searchbox",
  "listbox",
  "spinbutton",
];

const INPUT_ROLES: Readonly<Record<string, string>> = {
  checkbox: "checkbox",
  radio: "radio",
  button: "button",
  submit: "button",
  reset: "button",
};

const CONTENT_ROLES: Readonly<Record<string, string>> = {
  h1: "heading",
  h2: "heading",
  h3: "heading",
  h4: "heading",
  h5: "heading",
  h6: "heading",
  nav: "navigation",
  main: "main",
  header: "banner",
  footer: "contentinfo",
  aside: "complementary",
  form: "form",
  table: "table",
  ul: "list",
  ol: "list",
  li: "listitem",
  img: "img",
  dialog: "dialog",
  label: "label",
  p: "text",
  span: "text",
  div: "text",
  td: "text",
  th: "text",
};

/** The role of a control, or the one that the page declares; "" for none. */
export function agentElementRole(element: Element): string {
  const declared = element.getAttribute("role");
  if (declared) return declared.toLowerCase();
  const tag = tagOf(element);
  if (tag === "input") return INPUT_ROLES[element.getAttribute("type")?.toLowerCase() ?? ""] ?? "textbox";
  if (tag === "a") return element.hasAttribute("href") ? "link" : "";
  return { button: "button", select: "combobox", textarea: "textbox" }[tag] ?? "";
}

/** Pages also declare roles of things that nobody can use. */
export function agentInteractiveRole(element: Element): string {
  const role = agentElementRole(element);
  return INTERACTIVE_ROLES.includes(role) ? role : "";
}

/** The role that the page's outline prints. */
export const agentAriaRole = (element: Element): string =>
  agentElementRole(element) || (CONTENT_ROLES[tagOf(element)] ?? "");

/** Where a person enters or chooses something. */
export const FIELDS = "input, textarea, select";
