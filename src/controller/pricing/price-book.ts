import { z } from "zod";
import { type ModelRates, modelRatesSchema } from "#lib/ai-models/catalog-rules.ts";
import type { Settings } from "../storage/settings.ts";

const PRICE_BOOK_KEY = "pricing.usedModels";

/** The rates of each model that was used, each with the time since when they hold; the first ones hold for all before. */
const bookSchema = z.record(z.string(), z.array(z.object({ since: z.string(), rates: modelRatesSchema })));

/**
 * What the models that were used cost at which time. So work keeps its price when the catalog changes that of its model, or
 * lists the model no more.
 */
export class PriceBook {
  readonly #settings: Settings;
  #book: z.infer<typeof bookSchema> | undefined;

  constructor(settings: Settings) {
    this.#settings = settings;
  }

  get isNew(): boolean {
    return this.#settings.get(PRICE_BOOK_KEY) === undefined;
  }

  /** What the model cost then. Without an entry it is what it costs now, which is kept. */
  rates(model: string, time: string, now: () => ModelRates | null): ModelRates | null {
    const entries = this.#read()[model];
    if (entries) return (entries.findLast(({ since }) => since <= time) ?? entries[0]!).rates;
    const rates = now();
    if (rates) {
      this.#read()[model] = [{ since: "", rates }];
      this.#write();
    }
    return rates;
  }

  /** Takes in the prices of a new catalog. A model that it does not list keeps its last ones. */
  renew(now: (model: string) => ModelRates | null): void {
    const since = new Date().toISOString();
    let hasNews = false;
    for (const [model, entries] of Object.entries(this.#read())) {
      const rates = now(model);
      const held = entries.findLast((entry) => entry.since <= since) ?? entries[0]!;
      if (!rates || isSame(rates, held.rates)) continue;
      entries.push({ since, rates });
      entries.sort((a, b) => (a.since < b.since ? -1 : 1));
      hasNews = true;
    }
    if (hasNews) this.#write();
  }

  #read() {
    this.#book ??= bookSchema.safeParse(this.#settings.get(PRICE_BOOK_KEY)).data ?? {};
    return this.#book;
  }

  #write(): void {
    this.#settings.set(PRICE_BOOK_KEY, this.#book);
  }
}

const isSame = (a: ModelRates, b: ModelRates) => JSON.stringify(a) === JSON.stringify(b);
