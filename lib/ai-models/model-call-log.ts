/*
 * Wraps a model's fetch so that a developer can log each call, and hands back the inner fetch
 * untouched when the switch is off. The caller gets its answer at once, while a clone of the
 * response is read to the end and written as one line with the request. Failures of the inner
 * fetch are logged and thrown on; failures of the log itself end in one warning per process.
 */
import { randomUUID } from "node:crypto";
import { appendFile, mkdir } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { FetchFunction } from "@ai-sdk/provider-utils";
import { redactKeyEcho } from "./redact-key.ts";

const MAX_BODY = 4 * 1_024 * 1_024;

let hasWarned = false;

/**
 * For developers: with `TARN_LOG_MODEL_CALLS=1` every request to a model and its answer become a line of JSON in
 * `TARN_MODEL_LOG_FILE`. The key is taken out of both.
 */
export function devModelFetch(
  inner: FetchFunction,
  { label, apiKey, runId = null, env = process.env }: DevLogOptions,
): FetchFunction {
  if (!["1", "true"].includes(env["TARN_LOG_MODEL_CALLS"] ?? "")) return inner;
  // `||` rather than `??`, so that a variable set to nothing also falls back to the default path.
  const file = resolve(env["TARN_MODEL_LOG_FILE"] || ".tarn-dev/model-calls.jsonl");
  return async (input, init) => {
    const at = new Date();
    const call = {
      id: randomUUID(),
      runId,
      at: at.toISOString(),
      label,
      url: input instanceof Request ? input.url : String(input),
    };
    const request = typeof init?.body === "string" ? loggedBody(init.body) : null;
    const write = (outcome: object) => {
      // Runs when the outcome is known, so for an answer the duration covers its whole body, not
      // only the headers.
      const line = JSON.stringify({ ...call, durationMs: Date.now() - at.getTime(), request, ...outcome });
      // The key is taken out of the finished line, which covers address, bodies and error text in
      // one pass.
      return appendLine(file, redactKeyEcho(line, apiKey));
    };
    try {
      const response = await inner(input, init);
      const { status } = response;
      // Read from a copy, while the caller already reads the answer.
      void response
        .clone()
        .text()
        .then((text) => write({ status, response: loggedBody(text) }))
        .catch((error) => write({ status, error: String(error) }));
      return response;
    } catch (error) {
      void write({ error: String(error) });
      throw error;
    }
  };
}

type DevLogOptions = {
  label: string;
  apiKey: string;
  runId?: string | null;
  env?: Readonly<Record<string, string | undefined>>;
};

function loggedBody(text: string): unknown {
  // A cut text is returned before parsing, since JSON that ends midway would not parse.
  if (text.length > MAX_BODY) return `${text.slice(0, MAX_BODY)}…[truncated]`;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

async function appendLine(file: string, line: string): Promise<void> {
  try {
    await mkdir(dirname(file), { recursive: true });
    await appendFile(file, `${line}\n`, { mode: 0o600 });
  } catch (error) {
    if (!hasWarned) console.warn("[dev-model-log] failed to write model-call log:", error);
    hasWarned = true;
  }
}
