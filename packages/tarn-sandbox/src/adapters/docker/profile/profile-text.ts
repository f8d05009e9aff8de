import type { Env } from "../../../definition/plan/env-layers.ts";
import { shellQuote } from "../../../definition/service-health.ts";

/** What login shells, and the runners of apps, load for the sandbox's addresses and certificates. */
export const DOMAIN_PROFILE = "/etc/profile.d/tarn-domain.sh";

const CA_BUNDLE = "/etc/ssl/certs/ca-certificates.crt";

/** Has programs with certificates of their own trust what the container trusts, previews included. */
export const LOCAL_PREVIEW_TRUST_ENV = {
  NODE_EXTRA_CA_CERTS: CA_BUNDLE,
  SSL_CERT_FILE: CA_BUNDLE,
  REQUESTS_CA_BUNDLE: CA_BUNDLE,
};

/** Sets what a shell does not have yet. */
export function profileText(domain: Env = {}): string {
  // Containers of older versions have no language.
  const defaults = Object.entries({ LANG: "C.UTF-8", ...LOCAL_PREVIEW_TRUST_ENV, ...domain }).map(
    ([name, value]) => `[ -n "\${${name}+set}" ] || export ${name}=${shellQuote(value)}\n`,
  );
  return `# tarn-sandbox runtime env
${defaults.join("")}# tarn sandbox runtime tuning
export NODE_OPTIONS="\${NODE_OPTIONS:---max-old-space-size=4096}"
`;
}
