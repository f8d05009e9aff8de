import type { Readable } from "node:stream";
import type { RunPayload } from "../run-payload.ts";

const LINE_FEED = 0x0a;

export type Instructions = {
  /** Unchecked, or null when its writer died before its end. */
  payload: RunPayload | null;
  /** Settles when the controller has looked at the workspace as it was, which no tool may change before. */
  workspaceSeen: Promise<void>;
};

/** Reads the one line of JSON on the input. The controller keeps the input open until tools may work. */
export function readInstructions(input: Readable): Promise<Instructions> {
  const workspaceSeen = new Promise<void>((resolve) => input.on("close", resolve));
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    input.on("data", (chunk: Buffer) => {
      chunks.push(chunk);
      if (chunk.at(-1) === LINE_FEED) resolve({ payload: JSON.parse(Buffer.concat(chunks).toString()), workspaceSeen });
    });
    input.on("close", () => resolve({ payload: null, workspaceSeen }));
  });
}
