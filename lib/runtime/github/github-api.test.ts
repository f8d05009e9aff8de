/*
 * Checks when requests to GitHub are held back, repeated or rejected. The function that recognises
 * a rate limit is tested alone against a fixed time, and the client against a test server whose
 * replies each test chooses. Where a result alone would not show how often something was sent, the
 * tests look at the requests that arrived or at the replies that were used up.
 */
import { expect, test } from "vitest";
import { githubServer } from "#test/github-server.ts";
import { GithubRateLimitError, githubRateLimitResponse } from "./rate-limit.ts";

const now = Date.parse("2027-01-01T00:00:00Z");
const inSeconds = (seconds: number) => String(now / 1_000 + seconds);

// The last value is the wait in seconds, or null for no limit. A time that GitHub gives gets one
// second on top, so 30 becomes 31, and without a usable time it is 60. A status of 200 is no
// limit, whatever the headers and the text say.
test.each([
  ["spent until its reset", 403, { "x-ratelimit-remaining": "0", "x-ratelimit-reset": inSeconds(30) }, "", 31],
  ["told for how long", 429, { "retry-after": "120" }, "", 121],
  ["told until when", 403, { "retry-after": "Fri, 01 Jan 2027 00:00:10 GMT" }, "", 11],
  ["told nothing", 429, {}, "", 60],
  ["told of a time that has passed", 429, { "retry-after": "0" }, "", 60],
  ["known by its text", 403, {}, "You have exceeded a secondary rate limit.", 60],
  ["refused for another reason", 403, { "x-ratelimit-remaining": "12" }, "Resource not accessible", null],
  ["fine", 200, { "x-ratelimit-remaining": "0" }, "rate limit", null],
])("a token that is %s", (_, status, headers, body, seconds) => {
  const limit = githubRateLimitResponse({ status, headers: new Headers(headers as object) }, body, now);
  expect(limit && (limit.retryAt - now) / 1_000).toBe(seconds);
});

test("nothing more is sent with a token that has reached its limit, until GitHub takes it again", async () => {
  const headers = { "retry-after": "60" };
  const { github, requests } = await githubServer(({ token }) => (token === "spent" ? { status: 429, headers } : {}));
  const ask = (token: string) => github.githubFetch("/user", { token });
  const refusal = await ask("spent").catch((error) => error);
  expect(refusal).toBeInstanceOf(GithubRateLimitError);
  // The very same error object comes back, and the list below holds a single request for this
  // token, so the second call was stopped before it was sent.
  await expect(ask("spent")).rejects.toBe(refusal);
  expect((await ask("other")).status).toBe(200);
  expect(requests.map(({ token }) => token)).toEqual(["spent", "other"]);
});

test("a read is repeated while GitHub stumbles, twice at most", async () => {
  // The first call takes three replies and ends with the 200. The second takes three failures and
  // returns the last one as it is.
  const stumbles = [502, 503, 200, 500, 500, 500];
  const { github } = await githubServer(() => ({ status: stumbles.shift()! }));
  expect((await github.githubFetch("/user", { token: "t" })).status).toBe(200);
  expect((await github.githubFetch("/user", { token: "t" })).status).toBe(500);
  expect(stumbles).toEqual([]);
});

// The limit can show in the status or in an error inside a reply of 200. Both have to end in the
// same class of error.
test.each([
  [403, { "retry-after": "60" }, {}],
  [200, {}, { data: null, errors: [{ type: "RATE_LIMITED", message: "API rate limit exceeded" }] }],
])("GraphQL's limit is known in a reply of %i", async (status, headers, body) => {
  const { github } = await githubServer(() => ({ status, headers: headers as Record<string, string>, body }));
  await expect(github.ghGraphQLPartial("t", "query { a }", {})).rejects.toBeInstanceOf(GithubRateLimitError);
});

test("GraphQL's answer is used in part only where that is asked for", async () => {
  const body = { data: { a: 1 }, errors: [{ message: "No b." }, { message: "No c." }] };
  const { github } = await githubServer(({ path }) => (path === "/graphql" ? { body } : undefined));
  expect(await github.ghGraphQLPartial("t", "query { a b c }", {})).toEqual(body);
  await expect(github.ghGraphQL("t", "query { a b c }", {})).rejects.toThrow("GitHub GraphQL error: No b.; No c.");
});
