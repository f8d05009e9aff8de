import { z } from "zod";

const recordSchema = z.object({ id: z.string(), fingerprint: z.string() });
type CommandStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/**
 * The id under which a request is sent. It stays the same until `clear`, also across a reload, so that a request whose
 * answer was lost is carried out once. Another request under the same key gets another id.
 */
export async function idempotentCommandId(
  key: string,
  request: object,
  storage: CommandStorage = localStorage,
): Promise<{ id: string; clear(): void }> {
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(JSON.stringify(request)));
  const fingerprint = Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
  const kept = keptRecord(key, storage);
  const id = kept?.fingerprint === fingerprint ? kept.id : crypto.randomUUID();
  try {
    storage.setItem(key, JSON.stringify({ id, fingerprint }));
  } catch (error) {
    // Nobody is kept from pausing Tarn because the storage is full.
    console.warn("The id of a request to Tarn could not be kept", error);
  }
  return {
    id,
    clear() {
      if (keptRecord(key, storage)?.id === id) storage.removeItem(key);
    },
  };
}

function keptRecord(key: string, storage: CommandStorage): z.infer<typeof recordSchema> | null {
  try {
    return recordSchema.safeParse(JSON.parse(storage.getItem(key) ?? "null")).data ?? null;
  } catch {
    return null; // It is written anew.
  }
}
