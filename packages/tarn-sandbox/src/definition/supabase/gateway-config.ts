/*
 * Builds the declarative configuration of a Kong gateway that puts the parts of a stack behind one
 * address. Each part gets a path prefix, and REST and realtime also get a check of the API key,
 * whose consumer decides the group. The groups in `ROLES` and in the consumers' `acls` must match,
 * or a valid key is turned away.
 */
import { REALTIME_TENANT, SUPABASE_PORTS, type SupabaseStack } from "./stack.ts";

const ROLES = ["anon", "service_role"];
const cors = { name: "cors" };
const keys = [
  { name: "key-auth", config: { key_names: ["apikey"], hide_credentials: false } },
  { name: "acl", config: { allow: ROLES, hide_groups_header: true } },
];
/** The realtime server tells its tenants apart by the host. */
const tenantHost = {
  name: "request-transformer",
  config: { replace: { headers: [`Host:${REALTIME_TENANT}.localhost`] } },
};

/** Which part of the stack answers below which path of its address, and to whom. */
export function gatewayConfig({ config, credentials }: SupabaseStack): object {
  const service = (name: string, path: string, port: number, target: string, plugins: object[]) => ({
    name,
    url: `http://127.0.0.1:${port}${target}`,
    routes: [{ name, paths: [path], strip_path: true }],
    plugins: [cors, ...plugins],
  });
  const { auth, functions, realtime, rest, storage } = SUPABASE_PORTS;
  // Kong prefers the longer of two matching prefixes, so `/realtime/v1/api/` goes to
  // `realtime-api` and not to the socket.
  return {
    _format_version: "3.0",
    services: [
      service("rest", "/rest/v1/", rest, "/", keys),
      service("auth", "/auth/v1/", auth, "/", []),
      service("storage", "/storage/v1/", storage, "/", []),
      ...(config.functions ? [service("functions", "/functions/v1/", functions, "/", [])] : []),
      ...(config.realtime
        ? [
            service("realtime", "/realtime/v1/", realtime, "/socket/", [...keys, tenantHost]),
            service("realtime-api", "/realtime/v1/api/", realtime, "/api/", [...keys, tenantHost]),
          ]
        : []),
    ],
    consumers: [
      { username: "anon", keyauth_credentials: [{ key: credentials.anonKey }], acls: [{ group: "anon" }] },
      {
        username: "service_role",
        keyauth_credentials: [{ key: credentials.serviceKey }],
        acls: [{ group: "service_role" }],
      },
    ],
  };
}
