import type { DbCell } from "#shared/db-browser/types.ts";

/**
 * What a value of Extended JSON looks like in a cell. The engine's shell runs this function too, from its text: so it uses
 * nothing from outside itself.
 */
export function mongoValue(value: unknown): DbCell {
  type Fields = Record<string, unknown>;
  // By the member that makes an object such a value.
  const wrapped: [name: string, cell: (inner: unknown) => unknown][] = [
    ["$oid", (hex) => (typeof hex === "string" ? hex : undefined)],
    ["$date", dateOf],
    ["$numberDecimal", String],
    ["$numberLong", numberOrText],
    ["$numberInt", numberOrText],
    ["$numberDouble", numberOrText],
    ["$symbol", String],
    ["$undefined", () => null],
    ["$minKey", () => "MinKey"],
    ["$maxKey", () => "MaxKey"],
    ["$binary", (binary) => (isObject(binary) ? (binary["base64"] ?? "") : undefined)],
    ["$regularExpression", (re) => (isObject(re) ? `/${re["pattern"]}/${re["options"]}` : undefined)],
    ["$timestamp", (at) => (isObject(at) ? `Timestamp(${at["t"] ?? 0}, ${at["i"] ?? 0})` : undefined)],
    ["$code", (code) => (typeof code === "string" ? code : undefined)],
  ];
  return cellOf(value) as DbCell;

  function cellOf(inner: unknown): unknown {
    if (Array.isArray(inner)) return inner.map(cellOf);
    if (!isObject(inner)) return inner ?? null;
    const names = Object.keys(inner);
    if (names.length > 0 && names.every((name) => name.startsWith("$"))) {
      for (const [name, cell] of wrapped) {
        const known = name in inner ? cell(inner[name]) : undefined;
        if (known !== undefined) return known;
      }
    }
    return Object.fromEntries(names.map((name) => [name, cellOf(inner[name])]));
  }

  function dateOf(date: unknown): unknown {
    const at = new Date(isObject(date) && "$numberLong" in date ? Number(date["$numberLong"]) : Number.NaN);
    return Number.isNaN(at.getTime()) ? date : at.toISOString();
  }

  /** A number that would lose digits stays a text. */
  function numberOrText(text: unknown): unknown {
    if (typeof text === "number") return text;
    const number = Number(text);
    return Number.isSafeInteger(number) || (Number.isFinite(number) && String(number) === text) ? number : String(text);
  }

  function isObject(inner: unknown): inner is Fields {
    return typeof inner === "object" && inner !== null && !Array.isArray(inner);
  }
}
