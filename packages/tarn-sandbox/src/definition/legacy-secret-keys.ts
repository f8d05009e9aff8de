/*
 * Rewrites the older 1Password keys of one mapping as an entry of `secrets_from`, so that the
 * parser after it meets a single form. A mapping without such keys comes back as it is. Otherwise
 * the result is a copy, and the caller's mapping stays unchanged.
 */
import { setting } from "./value-rules.ts";
import type { YamlMapping } from "./yaml-document.ts";

const NESTED_KEYS = ["onepassword", "onePassword"];
const TYPE_KEYS = ["onepassword_source_type", "onePasswordSourceType"];
const ITEM_KEYS = ["onepassword_source_item_id", "onePasswordSourceItemId"];
export const LEGACY_KEYS = new Set([...NESTED_KEYS, ...TYPE_KEYS, ...ITEM_KEYS]);

/** Turns the keys that once named a 1Password item, of a whole apps file or of an app, into a binding. */
export function translateLegacySecretKeys(level: YamlMapping): YamlMapping {
  if (![...level.keys()].some((key) => LEGACY_KEYS.has(key))) return level;
  const translated: YamlMapping = new Map([...level].filter(([key]) => !LEGACY_KEYS.has(key)));

  const nested = setting(level, ...NESTED_KEYS);
  const nestedKeys: YamlMapping = nested instanceof Map ? nested : new Map();
  const type = setting(level, ...TYPE_KEYS) ?? setting(nestedKeys, "source_type", "sourceType");
  const item = setting(level, ...ITEM_KEYS) ?? setting(nestedKeys, "source_item_id", "sourceItemId");
  if (type === null && item === null && nested === null) return translated;

  const binding: YamlMapping = new Map([["source", "1password"]]);
  if (item !== null) binding.set("item", item);
  // The old type "item" becomes "fields". Another type goes through as written, for the parser of
  // bindings to accept or refuse.
  if (type !== null) binding.set("as", typeof type === "string" && type.trim() === "item" ? "fields" : type);
  const bindings = setting(level, "secrets_from");
  if (bindings === null) return translated.set("secrets_from", binding);
  // The translated binding goes behind those already there, and a single mapping is made a list
  // first.
  return translated.set("secrets_from", Array.isArray(bindings) ? [...bindings, binding] : [bindings, binding]);
}
