import { discard } from "#lib/http/transient-http-retry.ts";

/** Sends credentials to no other place than the one that was asked for: a redirect fails the request. */
export function noRedirectFetch(base: typeof fetch, { origin }: { origin?: string } = {}): typeof fetch {
  return async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input);
    if (url.username || url.password) throw new Error("URL credentials are not allowed");
    if (origin && url.origin !== origin) throw new Error(`Requests to this server stay on ${origin}.`);
    const response = await base(input, { ...init, redirect: "manual" });
    const redirects = response.type === "opaqueredirect" || (response.status >= 300 && response.status < 400);
    if (!redirects) return response;
    await discard(response);
    throw new Error("Outbound redirects are not allowed");
  };
}

/** For a client of one server, which may itself name other addresses to go on with. */
export function localMcpFetch(serverUrl: string, base: typeof fetch): typeof fetch {
  return noRedirectFetch(base, { origin: new URL(serverUrl).origin });
}
