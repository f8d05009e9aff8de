import { toRaw } from "vue";

/** A copy without reactive objects, which the desktop refuses to carry out of the page. */
export function plainCopy<Value>(value: Value): Value {
  const raw: unknown = toRaw(value);
  if (Array.isArray(raw)) return raw.map(plainCopy) as Value;
  if (typeof raw !== "object" || raw === null || Object.getPrototypeOf(raw) !== Object.prototype) return raw as Value;
  return Object.fromEntries(Object.entries(raw).map(([name, member]) => [name, plainCopy(member)])) as Value;
}
