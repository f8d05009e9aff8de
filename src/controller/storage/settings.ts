import { z } from "zod";
import type { Database } from "./database.ts";

const MAX_VALUE_LENGTH = 64 * 1_024;

/** The keys that requests from outside the controller may name. */
export const settingKey = z.string().regex(/^[A-Za-z0-9_.:-]{1,200}$/);

/** The values that requests from outside the controller may store. */
export const settingValue = z
  .unknown()
  .refine(isJson, "Setting value is not plain data.")
  .pipe(z.json().refine((value) => JSON.stringify(value).length <= MAX_VALUE_LENGTH, "Setting value is too large."));

/** Small lasting values that need no table of their own, one JSON value for each key. */
export class Settings {
  readonly #read;
  readonly #write;

  constructor({ sqlite }: Database) {
    this.#read = sqlite.prepare("SELECT json FROM settings WHERE key = ?");
    this.#write = sqlite.prepare(
      `INSERT INTO settings (key, json, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (key) DO UPDATE SET json = excluded.json, updated_at = excluded.updated_at`,
    );
  }

  /** The stored value, or undefined when the key was never written; a stored null is null. */
  get(key: string): unknown {
    const row = this.#read.get(key);
    return row && JSON.parse(row["json"] as string);
  }

  set(key: string, value: unknown): void {
    this.#write.run(key, JSON.stringify(value), new Date().toISOString());
  }
}

function isJson(value: unknown): boolean {
  try {
    return JSON.stringify(value) !== undefined && z.json().safeParse(value).success;
  } catch {
    return false; // It holds itself, or goes too deep.
  }
}
