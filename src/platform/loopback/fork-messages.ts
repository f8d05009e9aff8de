import type { PortTraffic } from "./ports.ts";

/**
 * What the link to the controller says beyond plain messages. It travels as a map, which no plain message is: those are
 * records, and go over the link exactly as they are, so that a bare `fork` can speak to the controller too.
 */
export type ForkFrame = { message: unknown; ports: number[] } | PortTraffic;

export function packFrame(frame: ForkFrame): Map<string, unknown> {
  return new Map(Object.entries(frame));
}

/** The frame, or null for a plain message. */
export function readFrame(message: unknown): ForkFrame | null {
  return message instanceof Map ? (Object.fromEntries(message) as ForkFrame) : null;
}
