import type { JsonObject } from "./elastic-documents.ts";

/** What the shell offers of its library for Extended JSON. */
interface ShellEjson {
  serialize(value: unknown, options: { relaxed: boolean }): unknown;
  deserialize(value: unknown, options: { relaxed: boolean }): unknown;
}

interface Refusals {
  CHANGED_MEANWHILE: string;
  POINT_IN_NAME: string;
}

/**
 * Runs in the engine's shell, from its text: so it uses nothing from outside itself. Gives what an edit writes. A value that
 * was not changed stays as it is stored: the window has only what was shown of it, and an id or a date in a list would
 * become a text. A changed value keeps the stored one's type where it can.
 */
export function keepStored(ejson: ShellEjson, cellOf: (value: unknown) => unknown, refusals: Refusals) {
  const exact = { relaxed: false };
  const shownText = (value: unknown) => JSON.stringify(cellOf(ejson.serialize(value, exact)));

  return (
    { op, doc, unset = {} }: { op: string; doc: JsonObject; unset?: JsonObject },
    { shown, before }: { shown: JsonObject; before: JsonObject },
    old: JsonObject,
  ): unknown => {
    const storedAt = (path: string) =>
      path.split(".").reduce<unknown>((node, name) => (isFields(node) ? node[name] : undefined), old);
    const withPoint = Object.keys(old).filter((name) => name.includes("."));
    const paths = Object.keys(doc).concat(Object.keys(unset));
    const isMeant = (name: string) =>
      paths.some((path) => `${path}.`.startsWith(`${name}.`) || name.startsWith(`${path}.`));
    if (op === "replace" ? withPoint.length > 0 : withPoint.some(isMeant)) throw new Error(refusals.POINT_IN_NAME);
    if (op === "replace") return keep(doc, shown, old);
    // A list or an object is written whole, with what others put there.
    const isOther = (path: string) =>
      typeof before[path] === "object" &&
      before[path] !== null &&
      JSON.stringify(before[path]) !== shownText(storedAt(path));
    if (paths.some(isOther)) throw new Error(refusals.CHANGED_MEANWHILE);
    return mapFields(doc, (value, path) => keep(value, shown[path], storedAt(path)));
  };

  function keep(value: unknown, given: unknown, stored: unknown): unknown {
    if (stored === undefined || stored === null) return value;
    if (JSON.stringify(given) === shownText(stored)) return stored;
    if (Array.isArray(given) && Array.isArray(stored)) {
      const texts = stored.map(shownText);
      return given.map((item, at) => {
        const text = JSON.stringify(item);
        // Another item may have gone from before it.
        const same = texts[at] === text ? at : texts.indexOf(text);
        return same === -1 ? keep((value as unknown[])[at], item, stored[at]) : stored[same];
      });
    }
    if (isFields(given) && isFields(stored)) {
      return mapFields(value as JsonObject, (field, name) => keep(field, given[name], stored[name]));
    }
    return typeof given === "string" || typeof given === "number" ? likeStored(value, given, stored) : value;
  }

  function likeStored(value: unknown, given: string | number, stored: unknown): unknown {
    const wrapper = ejson.serialize(stored, exact) as Record<string, unknown>;
    const name = Object.keys(Object(wrapper))[0];
    if (typeof wrapper !== "object" || name === undefined) return value;
    try {
      const inner = name === "$binary" ? Object.assign({}, wrapper[name], { base64: given }) : String(given);
      const alike = ejson.deserialize({ [name]: inner }, exact);
      return String(cellOf(ejson.serialize(alike, exact))) === String(given) ? alike : value;
    } catch {
      // It is no value of that type.
      return value;
    }
  }

  function isFields(value: unknown): value is JsonObject {
    return Object.prototype.toString.call(value) === "[object Object]" && !("_bsontype" in (value as object));
  }

  function mapFields(fields: JsonObject, map: (value: unknown, name: string) => unknown): JsonObject {
    return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, map(value, name)]));
  }
}
