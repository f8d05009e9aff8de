import type { Env } from "../definition/plan/env-layers.ts";

export type PreviewDomain = {
  rootHost: string;
  scheme: string;
  port: number | null;
  /** The hosts of all sandboxes of the project end in it. */
  baseDomain: string;
};

/** The variables that tell a sandbox's programs where its preview is found. */
export function previewDomainEnv(
  { rootHost, scheme, port, baseDomain }: PreviewDomain,
  extra: Env = {},
): Record<string, string> {
  const place = port === null ? rootHost : `${rootHost}:${port}`;
  return {
    TARN_DOMAIN: rootHost,
    DOMAIN: rootHost,
    TARN_ENVIRONMENT_URL: `${scheme}://${place}`,
    TARN_PORT: port === null ? "" : String(port),
    TARN_DOMAIN_PORT: port === null ? "" : place,
    __VITE_ADDITIONAL_SERVER_ALLOWED_HOSTS: `.${baseDomain}`,
    ...extra,
  };
}

/** The same for a preview that this machine serves, such as `https://env-1a2b3c4d.shop.localhost:43685`. */
export function localDomainEnv(origin: string): Record<string, string> {
  const { hostname, port } = new URL(origin);
  const baseDomain = hostname.slice(hostname.indexOf(".") + 1);
  return previewDomainEnv({ rootHost: hostname, scheme: "https", port: port ? Number(port) : null, baseDomain });
}
