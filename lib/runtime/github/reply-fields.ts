import { z } from "zod";

/** What GitHub's replies are read with: a field of another type counts as absent. */
export const text = z.string().catch("");
export const textOrNull = z.string().nullable().catch(null);
/** An empty text says nothing either. */
export const filledText = z.string().min(1).nullable().catch(null);
export const number = z.number().catch(0);
export const numberOrNull = z.number().nullable().catch(null);
export const flag = z.boolean().catch(false);
export const flagOrNull = z.boolean().nullable().catch(null);

/** Anything but a record counts as one without fields, so each field has to do without a value. */
export function record<Fields extends z.ZodRawShape>(fields: Fields) {
  return z.preprocess((value) => (typeof value === "object" && value ? value : {}), z.object(fields));
}

export function list<Item extends z.ZodType>(item: Item) {
  return z.preprocess((value) => (Array.isArray(value) ? value : []), z.array(item));
}
