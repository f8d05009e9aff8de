import { givenFields } from "./ask-controller.ts";

/** Fields to change. One without a value stays as it is. */
type Patch<Value> = { [Field in keyof Value]?: Value[Field] | undefined };

export type SettingsAccess = {
  getSetting(key: string): Promise<unknown>;
  setSetting(key: string, value: unknown): Promise<void>;
};

/** A record that main shapes and the controller keeps as one setting. */
export class StoredRecord<Value extends object> {
  readonly #settings: SettingsAccess;
  readonly #key: string;
  readonly #fromStored: (stored: unknown) => Value;
  #lastPatch: Promise<unknown> = Promise.resolve();

  /** `fromStored` also gives what holds while nothing is stored, or something that no longer fits. */
  constructor(settings: SettingsAccess, key: string, fromStored: (stored: unknown) => Value) {
    this.#settings = settings;
    this.#key = key;
    this.#fromStored = fromStored;
  }

  async read(): Promise<Value> {
    return this.#fromStored(await this.#settings.getSetting(this.#key));
  }

  /** Changes the given fields. Patches follow one another, so that none undoes another one's change. */
  patch(fields: Patch<Value>): Promise<Value> {
    const patched = this.#lastPatch.then(async () => {
      const value = { ...(await this.read()), ...givenFields(fields) };
      await this.#settings.setSetting(this.#key, value);
      return value;
    });
    // Its caller hears of a failure; the next patch only waits for the end.
    this.#lastPatch = patched.catch(() => {});
    return patched;
  }
}
