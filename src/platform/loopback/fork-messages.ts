import { z } from "zod";
import type { PortTraffic } from "./ports.ts";

/**
 * What the link to the controller says beyond plain messages. It travels as a map, which no plain message is: those are
 * records, and go over the link exactly as they are, so that a bare `fork` can speak to the controller too.
 */
export type ForkFrame = { message: unknown; ports: number[] } | PortTraffic;

const port = z.int();
const frameSchema = z.union([
  z.strictObject({ port, message: z.unknown() }),
  z.strictObject({ port, closed: z.literal(true) }),
  z.strictObject({ message: z.unknown(), ports: z.array(port) }),
]);

/**
 * Node reads a message by recursion, and one that it cannot read ends the process that it came to. That happens from some
 * 1,500 levels on, while it sends more than 3,000.
 */
const MAX_DEPTH = 1_000;

export function packFrame(frame: ForkFrame): Map<string, unknown> {
  return new Map(Object.entries(frame));
}

export function isFrame(message: unknown): message is Map<unknown, unknown> {
  return message instanceof Map;
}

/** Null for a map that is no frame, which means nothing. */
export function readFrame(message: Map<unknown, unknown>): ForkFrame | null {
  return frameSchema.safeParse(Object.fromEntries(message)).data ?? null;
}

/** Throws for a message that the other process could not read. */
export function assertReadable(message: unknown, levels = MAX_DEPTH): void {
  if (typeof message !== "object" || message === null || ArrayBuffer.isView(message)) return;
  if (levels === 0) throw new DOMException("The message is nested too deeply to be sent.", "DataCloneError");
  const isIterable = Array.isArray(message) || message instanceof Map || message instanceof Set;
  for (const member of isIterable ? message : Object.values(message)) assertReadable(member, levels - 1);
}
