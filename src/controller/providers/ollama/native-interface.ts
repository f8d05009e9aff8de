import { z } from "zod";
import { ollamaNativeBaseUrl } from "#lib/ai-models/ollama-address.ts";
import { resolveVisionCapability } from "#lib/ai-models/vision.ts";
import { timeLimit, unlessLate } from "#shared/time-limit.ts";

const TIMEOUT_MS = 3_000;
const LOADED_TIMEOUT_MS = 2_000;

/** A model that was pulled, as Ollama describes it. */
export type OllamaModel = {
  name: string;
  tools: boolean;
  vision: boolean;
  /** The most that the model itself can take, in tokens. */
  contextLength: number | null;
  /** The context that its own parameters ask for. */
  configuredContext: number | null;
  family: string | null;
  parameterSize: string | null;
  quantization: string | null;
};

const text = z.string().min(1).nullable().catch(null);
const count = z.int().positive().nullable().catch(null);
const texts = z.array(z.unknown()).transform((list) => list.filter((entry) => typeof entry === "string"));

const detailsSchema = z.object({
  model_info: z.record(z.string(), z.unknown()).catch({}),
  parameters: z.string().catch(""),
  capabilities: texts.optional().catch(undefined),
});

const noDetails = { context_length: null, family: null, parameter_size: null, quantization_level: null };
const listedSchema = z.object({
  name: text,
  model: text,
  capabilities: texts.optional().catch(undefined),
  context_length: count,
  details: z
    .object({ context_length: count, family: text, parameter_size: text, quantization_level: text })
    .catch(noDetails),
});
const listSchema = z.object({ models: z.array(z.unknown()) });

/** Ollama's own interface. What it does not tell is not known. Readings fail only when it does not answer in time. */
export class OllamaInterface {
  readonly #address: string;

  constructor(baseUrl: string) {
    this.#address = ollamaNativeBaseUrl(baseUrl);
  }

  get port(): number {
    return Number(new URL(this.#address).port || 11434);
  }

  /** The version of the running server, or null when none answers. */
  async version(): Promise<string | null> {
    const answer = await this.#ask("/api/version").catch(unlessLate(null));
    return z.object({ version: text }).safeParse(answer).data?.version ?? null;
  }

  /** The models that were pulled. */
  async models(): Promise<OllamaModel[]> {
    const listed = await this.#list("/api/tags", TIMEOUT_MS);
    return Promise.all(listed.flatMap((entry) => (nameOf(entry) ? [this.#describe(entry, nameOf(entry)!)] : [])));
  }

  /** The context that each loaded model has, by its name; null where Ollama does not say. */
  async loadedContexts(): Promise<Map<string, number | null>> {
    const loaded = await this.#list("/api/ps", LOADED_TIMEOUT_MS);
    return new Map(loaded.flatMap((entry) => (nameOf(entry) ? [[nameOf(entry)!, entry.context_length]] : [])));
  }

  async #describe(entry: ListedModel, name: string): Promise<OllamaModel> {
    const shown = detailsSchema.safeParse(await this.#ask("/api/show", { model: name }).catch(unlessLate(null))).data;
    const { context_length, family, parameter_size, quantization_level } = entry.details;
    // An empty list tells nothing: every model can do something.
    const capabilities = [entry.capabilities, shown?.capabilities].find((list) => list && list.length > 0);
    const image = capabilities?.includes("vision");
    return {
      name,
      tools: capabilities?.includes("tools") ?? false,
      vision: resolveVisionCapability({ capabilities: { input: { image } } }, name),
      contextLength: context_length ?? entry.context_length ?? (shown ? ownContextLength(shown.model_info) : null),
      configuredContext: count.parse(Number(/^\s*num_ctx\s+(\d+)/m.exec(shown?.parameters ?? "")?.[1])),
      family,
      parameterSize: parameter_size,
      quantization: quantization_level,
    };
  }

  async #list(path: string, timeoutMs: number): Promise<ListedModel[]> {
    const answer = await this.#ask(path, undefined, timeoutMs).catch(unlessLate(null));
    const entries = listSchema.safeParse(answer).data?.models ?? [];
    return entries.flatMap((entry) => listedSchema.safeParse(entry).data ?? []);
  }

  async #ask(path: string, body?: object, timeoutMs: number = TIMEOUT_MS): Promise<unknown> {
    const response = await fetch(this.#address + path, {
      signal: timeLimit(timeoutMs),
      ...(body && {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
      }),
    });
    if (!response.ok) throw new Error(`Ollama answered ${response.status}`);
    return response.json();
  }
}

type ListedModel = z.infer<typeof listedSchema>;

const nameOf = ({ name, model }: ListedModel) => name ?? model;

function ownContextLength(info: Record<string, unknown>): number | null {
  const own = count.parse(info[`${info["general.architecture"]}.context_length`]);
  const other = Object.keys(info).find((key) => key.endsWith(".context_length"));
  return own ?? (other ? count.parse(info[other]) : null);
}
