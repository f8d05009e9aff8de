import { API_ENGINE_PREFIX } from "./public-engine-id.ts";

/**
 * Begins the engine id of a model on the compatible server whose address the person saved with a key. The id of its
 * provider already begins those of the local servers.
 */
export const OWN_SERVER_ENGINE_PREFIX = `${API_ENGINE_PREFIX}custom/`;

/** The model that an engine id names on the person's own server, or null when it names none there. */
export function ownServerModelId(engineId: string): string | null {
  return (engineId.startsWith(OWN_SERVER_ENGINE_PREFIX) && engineId.slice(OWN_SERVER_ENGINE_PREFIX.length)) || null;
}
