import type { PortTraffic } from "./ports.ts";

/** Where a page opens its socket to main, on its own origin. */
export const LINK_PATH = "/.link";
/** The protocol that main picks in the handshake; the page's secret stands beside it and never comes back. */
export const LINK_PROTOCOL = "tarnwick";

/** Pages only read from ports, and close them. */
export type FromPage = { call: number; channel: string; request?: unknown } | { port: number; closed: true };

export type ToPage =
  | { answer: number; value: unknown }
  | { answer: number; failure: string }
  | { posted: string; data: unknown; ports: number[] }
  | PortTraffic;
