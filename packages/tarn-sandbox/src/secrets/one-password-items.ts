import type { SecretBinding } from "../definition/apps-config.ts";
import type { SecretPayload } from "./bound-secrets.ts";

export type OnePasswordItemSummary = { id: string; title: string };
export type OnePasswordItem = {
  notes?: string;
  fields: readonly { title: string; fieldType: string; value?: string }[];
};

/** What stands in apps files that nobody has filled in yet. */
const PLACEHOLDERS = ["replace-with-1password-item-id", "replace-with-1password-item-title-or-id"];

export function namesNoItem(reference: string): boolean {
  return reference.trim() === "" || PLACEHOLDERS.includes(reference.trim());
}

/** Finds the item of a vault that an apps file means: by its id, its title, or a reference `op://vault/item/field`. */
export function matchOnePasswordItem<Item extends OnePasswordItemSummary>(
  reference: string,
  items: readonly Item[],
): Item {
  const wanted = reference.trim();
  const candidates = [wanted];
  const part = wanted.startsWith("op://") ? decoded(wanted.slice("op://".length).split("/")[1] ?? "").trim() : "";
  if (part !== "") candidates.push(part);

  const byId = items.find(({ id }) => candidates.includes(id));
  if (byId) return byId;
  for (const spelled of [(text: string) => text, (text: string) => text.toLowerCase()]) {
    for (const candidate of candidates) {
      const [match, other] = items.filter(({ title }) => spelled(title) === spelled(candidate));
      if (other)
        throw new Error(
          `Multiple 1Password items named "${candidate}" exist in the selected vault. Use the item ID instead.`,
        );
      if (match) return match;
    }
  }
  throw new Error(`1Password item "${reference}" was not found in the selected vault.`);
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text; // A title may hold a "%" that encodes nothing.
  }
}

/** What an item gives: its notes as a dotenv text, or its fields by their titles. */
export function onePasswordPayload({ notes = "", fields }: OnePasswordItem, as: SecretBinding["as"]): SecretPayload {
  if (as === "note") return { kind: "dotenv", text: notes };
  const variables = fields.filter(({ fieldType, value }) => value && ["Text", "Concealed"].includes(fieldType));
  return { kind: "values", values: Object.fromEntries(variables.map(({ title, value }) => [title, value!])) };
}
