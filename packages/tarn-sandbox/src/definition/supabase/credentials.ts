import { createHmac } from "node:crypto";

export type SupabaseCredentials = {
  databasePassword: string;
  jwtSecret: string;
  realtimeKeyBase: string;
  realtimeEncryptionKey: string;
  anonKey: string;
  serviceKey: string;
};

/** 2100, so that a key never ends while its database lives. */
const EXPIRY = 4_102_444_800;

/** A stack's keys. They follow from the installation's secret, so nothing has to keep them. */
export function supabaseCredentials(scope: string, master: string): SupabaseCredentials {
  const derived = (purpose: string) =>
    createHmac("sha256", master).update(`Tarnwick Supabase preset 1\n${scope}\n${purpose}`).digest("hex");
  const jwtSecret = derived("jwt");
  return {
    databasePassword: derived("postgres"),
    jwtSecret,
    realtimeKeyBase: derived("realtime"),
    realtimeEncryptionKey: derived("realtime-encryption").slice(0, 16),
    anonKey: apiKey("anon", jwtSecret),
    serviceKey: apiKey("service_role", jwtSecret),
  };
}

function apiKey(role: "anon" | "service_role", jwtSecret: string): string {
  const parts = [
    { alg: "HS256", typ: "JWT" },
    { role, iss: "supabase", iat: 0, exp: EXPIRY },
  ].map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"));
  const signature = createHmac("sha256", jwtSecret).update(parts.join(".")).digest("base64url");
  return [...parts, signature].join(".");
}
