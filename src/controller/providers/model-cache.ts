/*
 * Stores each provider's model rows under its own settings key and reads them back through a
 * schema. Remembering merges new rows with the stored ones, so it reads through list before it
 * writes. Neither a failed read nor a failed write reaches the caller.
 */
import { z } from "zod";
import { localModelOptionSchema } from "#ipc/provider.ts";
import type { Log } from "#lib/log.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import type { Settings } from "../storage/settings.ts";
import type { ProviderModel } from "./provider-module.ts";

const CACHE_LIMIT = 100;

const cachedModel = localModelOptionSchema.extend({ cliModel: z.string().optional() });

/** The models that each provider had lately, so that a picker has rows before a provider answers. */
export class ModelCache {
  readonly #settings: Pick<Settings, "get" | "set">;
  readonly #log: Log;

  constructor(settings: Pick<Settings, "get" | "set">, log: Log) {
    this.#settings = settings;
    this.#log = log;
  }

  list(id: ProviderId): ProviderModel[] {
    try {
      const rows = z
        .array(z.unknown())
        .catch([])
        .parse(this.#settings.get(cacheKey(id)));
      // Rows are parsed one by one, so a row that no longer fits the schema is dropped without
      // losing the others.
      return rows.flatMap((row) => (cachedModel.safeParse(row).data as ProviderModel | undefined) ?? []);
    } catch {
      return []; // The provider will tell.
    }
  }

  /** Keeps the newest models, as ones that can be used. */
  remember(id: ProviderId, models: readonly ProviderModel[]): void {
    const rows = new Map<string, ProviderModel>();
    // New rows come first and therefore win over stored ones with the same value. With 30 new and
    // 90 other stored rows, the last 20 stored ones fall out.
    for (const { stale: _, ...model } of [...models, ...this.list(id)]) {
      if (rows.size === CACHE_LIMIT) break;
      if (!rows.has(model.value)) rows.set(model.value, { ...model, availability: { state: "ready" } });
    }
    try {
      this.#settings.set(cacheKey(id), [...rows.values()]);
    } catch (error) {
      this.#log(`Could not cache the ${id} models.`, error);
    }
  }
}

const cacheKey = (id: ProviderId) => `provider.models.${id}`;
