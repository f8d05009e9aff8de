import { z } from "zod";

/** Values by name that outlive the window. Of more than `most`, those set longest ago are forgotten. */
export function rememberedMap<Value>(key: string, schema: z.ZodType<Value>, most: number) {
  const entries = z.array(z.tuple([z.string(), schema]));

  function read(): Map<string, Value> {
    try {
      return new Map(entries.parse(JSON.parse(localStorage.getItem(key) ?? "[]")));
    } catch {
      return new Map(); // written by another version, or nowhere to read
    }
  }

  return {
    get: (name: string): Value | undefined => read().get(name),
    set(name: string, value: Value): void {
      const values = read();
      values.delete(name);
      values.set(name, value);
      try {
        localStorage.setItem(key, JSON.stringify([...values].slice(-most)));
      } catch {
        // The storage is full: the value from before stays.
      }
    },
  };
}
