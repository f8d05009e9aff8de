/*
 * Checks when a token refresh may be repeated and when the person must sign in again, using a fake
 * fetch that returns or throws one fixed answer. What matters is whether the old token may have
 * reached the provider: only failures before that are tried again.
 */
import { expect, test } from "vitest";
import { isPermanentRefreshError, requestMcpTokenRefresh } from "./refresh.ts";

const credential = {
  kind: "remote" as const,
  accessToken: "old",
  refreshToken: "old",
  expiresAt: 1,
  tokenEndpoint: "https://auth/token",
  clientId: "tarnwick",
  headers: { "x-team": "one" },
};

/**
 * Mimics Node's fetch, which hides the network's code in `cause`, where the refresh looks for it.
 */
const failed = (code: string, syscall?: string) =>
  new TypeError("fetch failed", { cause: Object.assign(new Error(code), { code, syscall }) });
const LOST = "The OAuth refresh response was lost or unreadable.";

// The last two columns are whether the error is permanent and how many requests were made. The
// system call decides for unreachable networks: on "connect" nothing was sent, so there are three
// attempts, but on "read" the token may be used up, so there is one.
test.each([
  ["used up", Response.json({ error: "invalid_grant" }, { status: 400 }), "with 400: invalid_grant", true, 1],
  ["of no known error", Response.json({ error: "mine" }, { status: 400 }), "with 400: unrecognized_error", false, 1],
  ["from a proxy", new Response("<html>", { status: 503 }), "with 503: unrecognized_error", false, 1],
  ["without a network", failed("ENOTFOUND"), "OAuth refresh could not connect: ENOTFOUND", false, 3],
  ["on no way there", failed("ENETUNREACH", "connect"), "could not connect: ENETUNREACH", false, 3],
  ["of a hotel's network", failed("DEPTH_ZERO_SELF_SIGNED_CERT"), "could not connect: DEPTH_ZERO", false, 3],
  ["that was lost", failed("ECONNRESET"), LOST, true, 1],
  ["lost with the network", failed("EHOSTUNREACH", "read"), LOST, true, 1],
  ["that leads elsewhere", new Response(null, { status: 307 }), LOST, true, 1],
  ["with an empty token", Response.json({ access_token: "new", refresh_token: "" }), LOST, true, 1],
])("sends no token twice after an answer %s", async (_case, answer, message, isPermanent, attempts) => {
  let count = 0;
  const fetch = async () => {
    count++;
    if (answer instanceof Response) return answer;
    throw answer;
  };
  const error = await requestMcpTokenRefresh(credential, fetch).catch((reason) => reason);
  expect(error.message).toContain(message);
  expect(isPermanentRefreshError(error)).toBe(isPermanent);
  expect(count).toBe(attempts);
});

test("keeps what the provider does not renew", async () => {
  const renewed = await requestMcpTokenRefresh(credential, async () =>
    Response.json({ access_token: "new", refresh_token: null, expires_in: 3600.5 }),
  );
  // The null refresh token keeps "old", and the headers survive. The lifetime of 3600.5 seconds is
  // rounded down once added to the present time, since the stored credential takes only whole
  // seconds.
  expect(renewed).toEqual({ ...credential, accessToken: "new", expiresAt: expect.any(Number) });
  expect(Number.isInteger(renewed.expiresAt)).toBe(true);
});
