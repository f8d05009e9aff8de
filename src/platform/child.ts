import type { Port } from "./types.ts";

/** The controller's end of the link to the process that started it. */
export interface ParentChannel {
  /** Throws when the message holds what the link cannot carry. */
  post(message: unknown): void;
  onMessage(listener: (message: unknown, ports: Port[]) => void): void;
}
