import type { Locator, Page } from "playwright-core";

/** How long an element, a text or a state may take to appear. */
export const PATIENCE_MS = 9_000;

/** Finds what a step names: by a reference of the outline, a text, a role, or a selector. */
export function locate(page: Page, selector: string): Locator {
  const [, kind, rest = ""] = /^(ref|text|role)=(.*)$/s.exec(selector) ?? [];
  if (kind === "ref") return page.getByRef(rest);
  if (kind === "text") return page.getByText(unquoted(rest));
  const [, role, name] = (kind === "role" && /^([\w-]+)(?:\[name=(.*)\])?$/s.exec(rest)) || [];
  if (role) return page.getByRole(role as Parameters<Page["getByRole"]>[0], name ? { name: unquoted(name) } : {});
  return page.locator(selector);
}

const unquoted = (text: string) => text.replace(/^(["'])(.*)\1$/s, "$2");
