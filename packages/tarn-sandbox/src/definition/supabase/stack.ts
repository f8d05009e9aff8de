import type { SupabaseConfig } from "../supabase-config.ts";
import type { SupabaseCredentials } from "./credentials.ts";

/** Ports that belong to the stack in a sandbox. */
export const SUPABASE_PORTS = {
  api: 54_321,
  db: 54_322,
  https: 54_323,
  rest: 54_324,
  auth: 54_325,
  storage: 54_326,
  functions: 54_327,
  smtp: 54_328,
  mail: 54_329,
  realtime: 54_330,
} as const;

/** A stack as one service of an apps file asks for it. */
export type SupabaseStack = {
  name: string;
  config: SupabaseConfig;
  credentials: SupabaseCredentials;
  /** Where the container has the repository that declares it. */
  checkout: string;
  /** Where the container has the stack's own files. */
  base: string;
};

export const API_URL = `http://127.0.0.1:${SUPABASE_PORTS.api}`;
/** What the realtime server calls the stack. */
export const REALTIME_TENANT = "realtime-dev";

export function databaseUrl(role: string, { credentials }: SupabaseStack): string {
  return `postgresql://${role}:${credentials.databasePassword}@127.0.0.1:${SUPABASE_PORTS.db}/postgres`;
}
