/*
 * Each command resolves the uid in its arguments to a live element through elementOf, then reads
 * or changes that element and answers with plain data. Serialized nodes carry uids from uidFor, so
 * a caller can start at "root" and walk down by asking for a child's uid next. A uid that no
 * longer leads to a connected element makes elementOf throw before anything is touched.
 */
import { elementForUid, uidFor } from "../core/element-uids.ts";
import type { CommandArgs, Commands } from "./command.ts";

const CHILDREN_MAX = 500;
const VALUE_MAX = 200;
const PREVIEW_MAX = 80;

/** Reading and changing the page's elements, for the person's developer tools. */
export const domCommands: Commands = {
  browser_dom_node: {
    failure: "DOM query failed: ",
    run({ uid = "root" }) {
      const element = elementOf({ uid });
      // Goes one level deep. Children past the 500th are left out, while childCount still gives
      // the full number, so a caller can tell that the list was cut.
      const children = Array.from(element.children).slice(0, CHILDREN_MAX).map(serializeNode);
      return { node: { ...serializeNode(element), children } };
    },
  },
  browser_dom_styles: {
    failure: "Styles query failed: ",
    run(args) {
      const element = elementOf(args);
      const computed = getComputedStyle(element);
      // Iterating a computed style yields property names, so each value has to be looked up
      // separately.
      const styles = Array.from(computed, (name) => [name, computed.getPropertyValue(name)]);
      return { uid: args["uid"], styles: Object.fromEntries(styles.filter(([, value]) => value !== "")) };
    },
  },
  browser_dom_html: {
    failure: "HTML read failed: ",
    run(args) {
      const { outerHTML: outer, innerHTML: inner } = elementOf(args);
      return { outer, inner };
    },
  },
  browser_dom_set_html: {
    failure: "HTML write failed: ",
    run(args) {
      const element = elementOf(args);
      // Missing html becomes an empty string, which empties the element, or removes it when the
      // kind is "outer".
      const html = String(args["html"] ?? "");
      if (args["kind"] === "outer") {
        // This puts new nodes in the element's place, so its uid stops resolving; the answer
        // therefore carries no uid.
        element.outerHTML = html;
        return { replaced: true };
      }
      element.innerHTML = html;
      return { uid: args["uid"] };
    },
  },
  browser_dom_delete: {
    failure: "Delete failed: ",
    run(args) {
      const element = elementOf(args);
      if (element === document.documentElement || element === document.body) {
        throw new Error("refusing to delete <html> or <body>");
      }
      element.remove();
      return { removed: true };
    },
  },
  browser_dom_set_attribute: {
    failure: "setAttribute failed: ",
    run(args) {
      const element = elementOf(args);
      // A missing value sets an empty attribute, which is enough for boolean ones such as
      // "disabled".
      element.setAttribute(attributeOf(args), String(args["value"] ?? ""));
      return { node: serializeNode(element) };
    },
  },
  browser_dom_remove_attribute: {
    failure: "removeAttribute failed: ",
    run(args) {
      const element = elementOf(args);
      element.removeAttribute(attributeOf(args));
      return { node: serializeNode(element) };
    },
  },
};

/** The element that a command names. */
export function elementOf({ uid }: CommandArgs): Element {
  // Null covers both a uid that was never given out and an element that is no longer connected.
  const element = elementForUid(uid);
  if (!element) throw new Error("node not found or detached");
  return element;
}

function attributeOf({ name }: CommandArgs): string {
  if (!name) throw new Error("attribute name required");
  return String(name);
}

function serializeNode(element: Element) {
  // Only elements without child elements get a preview. For the others the text is empty, and the
  // spread below then leaves textPreview out altogether.
  const text = element.childElementCount === 0 ? element.textContent.trim().replace(/\s+/g, " ") : "";
  // A value of 250 characters comes back as its first 200 and an ellipsis.
  const attributes = Array.from(element.attributes, ({ name, value }) => [
    name,
    value.length > VALUE_MAX ? `${value.slice(0, VALUE_MAX)}…` : value,
  ]);
  // Asking for the uid also registers the element, so a later command can name any node returned
  // here.
  return {
    uid: uidFor(element),
    tag: element.tagName.toLowerCase(),
    id: element.getAttribute("id") ?? "",
    classList: Array.from(element.classList),
    attributes: Object.fromEntries(attributes) as Record<string, string>,
    childCount: element.childElementCount,
    ...(text && { textPreview: text.slice(0, PREVIEW_MAX) }),
  };
}
