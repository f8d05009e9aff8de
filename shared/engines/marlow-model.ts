import { LOCAL_MODEL_ENGINE_PREFIX } from "./public-engine-id.ts";

/** Where the local Marlow server answers, in the OpenAI-compatible form. */
export const MARLOW_BASE_URL = "http://127.0.0.1:8000/v1";
export const MARLOW_ENGINE_PREFIX = `${LOCAL_MODEL_ENGINE_PREFIX}/marlow/`;

/** The model that an engine id names on the Marlow server, or null when it names none there. */
export function marlowModelId(engineId: string): string | null {
  return engineId.startsWith(MARLOW_ENGINE_PREFIX) ? engineId.slice(MARLOW_ENGINE_PREFIX.length) || null : null;
}
