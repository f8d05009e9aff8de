import type { SerializedValue } from "#shared/preview-messages.ts";

const TEXT_MAX = 4_000;

/** What can be shown of any value of the page. */
export function serializeArg(value: unknown): SerializedValue {
  if (value === null || ["undefined", "string", "number", "boolean"].includes(typeof value)) return primitive(value);
  if (typeof value === "function") return primitive(nameOf(value));
  if (value instanceof Error) {
    const { name, message, stack } = value;
    return {
      kind: "error",
      name: String(name || "Error"),
      message: String(message || ""),
      stack: String(stack ?? "").slice(0, TEXT_MAX),
    };
  }
  if (value instanceof Element) {
    const { className, tagName } = value;
    return {
      kind: "element",
      tag: tagName.toLowerCase(),
      id: value.getAttribute("id") ?? "",
      className: typeof className === "string" ? className : "",
    };
  }
  try {
    const json = jsonOf(value);
    if (json === undefined) return primitive(value);
    return { kind: "json", value: json.length > TEXT_MAX ? `${json.slice(0, TEXT_MAX)}…` : json };
  } catch {
    return primitive("[Unserializable]");
  }
}

/** The beginning is whole; what would be cut off anyway may be missing. */
function jsonOf(value: unknown): string | undefined {
  const seen = new Set<object>();
  let written = 0;
  return JSON.stringify(value, (_key, part: unknown) => {
    // Each part takes a character at least. A page may log an object that holds the whole of its state.
    if (part !== undefined && ++written > TEXT_MAX) return null;
    if (typeof part === "function") return nameOf(part);
    if (typeof part !== "object" || part === null) return part;
    if (seen.has(part)) return "[Circular]";
    seen.add(part);
    return part;
  });
}

const primitive = (value: unknown): SerializedValue => ({ kind: "primitive", value: String(value) });
const nameOf = ({ name }: { name: string }) => `ƒ ${name || "anonymous"}`;
