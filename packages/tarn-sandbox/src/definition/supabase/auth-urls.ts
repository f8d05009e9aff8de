import type { Env } from "../plan/env-layers.ts";
import { renderTarnTemplate } from "../plan/env-layers.ts";
import type { SupabaseConfig } from "../supabase-config.ts";

const LOCAL_ADDRESSES = ["http://localhost:*/**", "http://127.0.0.1:*/**"];

/** Where the preview is found; null while there is none. */
export function previewOrigin(injected: Env): string | null {
  return URL.parse(injected["TARN_ENVIRONMENT_URL"] ?? "")?.origin ?? null;
}

/** Where signing in may lead back to. Without a preview, addresses that are made from its own are left out. */
export function authUrls(url: string, { api, auth }: SupabaseConfig, injected: Env) {
  const origin = previewOrigin(injected);
  const rendered = (address = "") =>
    origin === null && address.includes("{{") ? "" : renderTarnTemplate(address, injected);
  const allowed = [
    origin && `${origin}/**`,
    ...LOCAL_ADDRESSES,
    ...(auth?.redirect_urls ?? []).map((address) => rendered(address)),
  ];
  return {
    GOTRUE_SITE_URL: rendered(auth?.site_url) || (origin ?? url),
    GOTRUE_URI_ALLOW_LIST: allowed.filter(Boolean).join(","),
    API_EXTERNAL_URL: `${(api?.routes && origin) || url}/auth/v1`,
  };
}
