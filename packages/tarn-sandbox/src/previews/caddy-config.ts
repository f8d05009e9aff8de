import { join } from "node:path";
import type { PreviewAuthority } from "./certificate-authority.ts";

/** Where Caddy asks whether a host may have a certificate. */
export const PREVIEW_ASK_PATH = "/_tarn/tls/ask";
export const ADMIN_ORIGIN = "localhost";
/** Not "local", which is Caddy's own authority. */
const PREVIEW_CA_ID = "preview";

/** With this alone Caddy serves nothing, and waits to be steered. */
export function bootConfig(adminSocket: string) {
  return { admin: { listen: `unix/${adminSocket}`, origins: [ADMIN_ORIGIN], config: { persist: false } } };
}

export type CaddyConfigInput = {
  dataDir: string;
  adminSocket: string;
  authority: PreviewAuthority;
  port: number;
  /** Where the preview bridge listens, through which all requests go. */
  bridgePort: number;
  ipv6: boolean;
};

/**
 * Everything that Caddy serves: HTTPS with our own authority, before the preview bridge. It names no host, since Caddy ends
 * all WebSockets when it is given another configuration; the bridge knows which hosts there are.
 */
export function localCaddyConfig(input: CaddyConfigInput) {
  const { authority, bridgePort, dataDir, port } = input;
  const preview = {
    listen: [`127.0.0.1:${port}`, ...(input.ipv6 ? [`[::1]:${port}`] : [])],
    listener_wrappers: [{ wrapper: "http_redirect" }, { wrapper: "tls" }],
    protocols: ["h1", "h2"],
    automatic_https: { disable: true },
    strict_sni_host: true,
    tls_connection_policies: [{}],
    routes: [
      {
        handle: [
          {
            handler: "reverse_proxy",
            upstreams: [{ dial: `127.0.0.1:${bridgePort}` }],
            // An app that refuses a WebSocket may keep that connection, in which the next request could be for another app.
            transport: { protocol: "http", keep_alive: { enabled: false } },
          },
        ],
      },
    ],
  };
  return {
    ...bootConfig(input.adminSocket),
    storage: { module: "file_system", root: join(dataDir, "preview/data") },
    apps: {
      pki: {
        certificate_authorities: {
          [PREVIEW_CA_ID]: {
            name: "Tarnwick preview HTTPS",
            install_trust: false,
            root: { certificate: authority.certificate, private_key: authority.key, format: "pem_file" },
          },
        },
      },
      tls: {
        automation: {
          policies: [{ issuers: [{ module: "internal", ca: PREVIEW_CA_ID }], on_demand: true }],
          on_demand: { ask: `http://127.0.0.1:${bridgePort}${PREVIEW_ASK_PATH}` },
        },
      },
      http: { servers: { preview } },
    },
  };
}
