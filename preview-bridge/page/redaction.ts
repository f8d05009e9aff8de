import { sensitiveName } from "#shared/sensitive-name.ts";

// What leaves the page may end in an agent's context and in stored threads.

export const REDACTED = "[redacted]";

const URL_ATTRIBUTES = ["action", "formaction", "href", "src"];

/** Whether the element holds a secret, be it a field or only a place that shows one. */
export function isSensitiveField(element: Element): boolean {
  const type = element.getAttribute("type")?.toLowerCase();
  if (type === "password" || type === "hidden") return true;
  return ["name", "id", "autocomplete"].some((name) => sensitiveName(element.getAttribute(name) ?? ""));
}

export function sanitizedAttributeValue(element: Element, name: string, value: string): string {
  if (isSensitiveField(element) || sensitiveName(name)) return REDACTED;
  return URL_ATTRIBUTES.includes(name.toLowerCase()) ? sanitizedCapturedUrl(value) : value;
}

/** The whole address without its secrets. */
export function sanitizedCapturedUrl(value: string): string {
  const url = URL.parse(value, document.baseURI);
  if (!url) return value;
  url.username = "";
  url.password = "";
  url.search = redactedQuery(url.search);
  const { hash } = url;
  if (/[?=]/.test(hash)) {
    const start = Math.max(hash.indexOf("?"), 0) + 1;
    url.hash = hash.slice(0, start) + redactedQuery(hash.slice(start));
  }
  return url.href;
}

function redactedQuery(query: string): string {
  const parameters = new URLSearchParams(query);
  const secrets = Array.from(parameters.keys()).filter(sensitiveName);
  if (secrets.length === 0) return query;
  for (const name of secrets) parameters.set(name, REDACTED);
  return parameters.toString();
}
