import type { Readable } from "node:stream";
import type { RunPayload } from "../run-payload.ts";

/** The one line of JSON on the input, unchecked, or null when its writer died before its end. */
export async function readPayload(input: Readable): Promise<RunPayload | null> {
  const chunks: Buffer[] = [];
  for await (const chunk of input) chunks.push(chunk);
  const line = Buffer.concat(chunks).toString();
  return line.endsWith("\n") ? JSON.parse(line) : null;
}
