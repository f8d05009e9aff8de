/*
 * Keeps sealed API keys in the api_credentials table and never opens them. Reads go through one
 * list of columns without the ciphertext, which leaves the store only by its own method. Creating
 * relies on the table's uniqueness to refuse a second key, so replacing one means removing it
 * first. What cannot be done is thrown as ApiCredentialRefused, with a message meant for the
 * person.
 */
import { randomUUID } from "node:crypto";
import type { z } from "zod";
import type { ApiCredentialSummary } from "#ipc/ai-credentials.ts";
import { createApiCredentialInput } from "#ipc/ai-credentials.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import { PROVIDER_LABELS } from "#shared/engines/provider-catalog.ts";
import { Refusal } from "#shared/refusal.ts";
import { checked } from "../base/checked.ts";
import type { Connection } from "../storage/connection.ts";
import type { Database } from "../storage/database.ts";

export class ApiCredentialRefused extends Refusal {}

/**
 * The aliases turn column names into the field names of ApiCredentialSummary, because the rows are
 * cast to that type without a check. The ciphertext is left out on purpose of every summary;
 * adding it here would put it into each list.
 */
const SUMMARY = `id, engine, provider, kind, label, base_url AS baseUrl, created_at AS createdAt,
  updated_at AS updatedAt`;

/** The person's API keys as main sealed them, one for each provider. */
export class ApiCredentialStore {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Pick<Database, "sqlite">) {
    this.#sqlite = sqlite;
  }

  /** All of them without their keys, the oldest first. */
  list(): ApiCredentialSummary[] {
    // Two keys created within the same millisecond have equal timestamps; rowid then keeps them in
    // the order of insertion.
    const rows = this.#sqlite.prepare(`SELECT ${SUMMARY} FROM api_credentials ORDER BY created_at, rowid`).all();
    return rows as ApiCredentialSummary[];
  }

  get(id: string): ApiCredentialSummary {
    const row = this.#sqlite.prepare(`SELECT ${SUMMARY} FROM api_credentials WHERE id = ?`).get(id);
    if (!row) throw new ApiCredentialRefused("Credential not found.");
    return row as ApiCredentialSummary;
  }

  /**
   * Searches the ordered list, so the oldest would win if several engines had a key for this
   * provider. Null means that none is saved.
   */
  find(provider: Provider): ApiCredentialSummary | null {
    return this.list().find((credential) => credential.provider === provider) ?? null;
  }

  /**
   * An address is kept for custom-openai only: given with openai it is dropped and stored as null,
   * and so is an empty one. Input that fails the schema never reaches the database.
   */
  create(input: z.input<typeof createApiCredentialInput>): ApiCredentialSummary {
    const { engine, provider, label, baseUrl, ciphertext } = checked(createApiCredentialInput, input);
    const id = randomUUID();
    // The insert itself finds the duplicate: on a conflict it does nothing and reports 0 changes,
    // so no separate lookup has to come before it. The kind is not given and takes its column's
    // default.
    const { changes } = this.#sqlite
      .prepare(
        `INSERT INTO api_credentials (id, engine, provider, label, base_url, ciphertext, created_at, updated_at)
         VALUES (:id, :engine, :provider, :label, :baseUrl, :ciphertext, :now, :now)
         ON CONFLICT (engine, provider, kind) DO NOTHING`,
      )
      .run({
        id,
        engine,
        provider,
        label,
        // All others have an address of their own.
        baseUrl: (provider === "custom-openai" && baseUrl) || null,
        ciphertext,
        now: new Date().toISOString(),
      });
    if (changes === 0)
      throw new ApiCredentialRefused(
        `This Mac already has an API key for ${engine}/${provider}. Delete it first to rotate.`,
      );
    // Read back from the table, so the caller gets what was stored, including the kind and the
    // address after the rule above.
    return this.get(id);
  }

  remove(id: string): { deleted: true } {
    // The count of changes tells a deletion from an unknown id, so deleting the same key twice is
    // refused the second time.
    const { changes } = this.#sqlite.prepare("DELETE FROM api_credentials WHERE id = ?").run(id);
    if (changes === 0) throw new ApiCredentialRefused("Credential not found.");
    return { deleted: true };
  }

  /** The sealed key of a provider. Only main can open it. */
  ciphertext(provider: Provider): { ciphertext: string } {
    const row = this.#sqlite.prepare("SELECT ciphertext FROM api_credentials WHERE provider = ?").get(provider);
    if (!row) throw new ApiCredentialRefused(noKeySaved(provider));
    return row as { ciphertext: string };
  }
}

/**
 * Shared with the code that unlocks keys, so that a missing key is explained in the same words
 * whether it is thrown or returned.
 */
export const noKeySaved = (provider: Provider) =>
  `No ${PROVIDER_LABELS[provider]} API key is saved on this Mac. Add one in Settings → AI.`;
