/** Begins the engine id of every model that is reached over an API, a local model server's included. */
export const API_ENGINE_PREFIX = "api:";
/** Begins the engine id of a local model server's model: Ollama's as it stands, Marlow's with a further mark. */
export const LOCAL_MODEL_ENGINE_PREFIX = "api:custom-openai/";
