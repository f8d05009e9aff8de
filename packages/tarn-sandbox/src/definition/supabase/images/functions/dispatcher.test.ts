/*
 * Runs the dispatcher outside its runtime by standing in for the globals it uses, then sends it
 * requests and compares the answers. Files come from a map, and a worker answers with the folder
 * and variables it was created with, so a test can see what a function would get. The handler that
 * the dispatcher registers is caught in `answer`, which the tests call directly.
 */
import { createHmac } from "node:crypto";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { supabaseCredentials } from "../../credentials.ts";

/**
 * The same derivation as for a real stack, so `anonKey` is signed with the `jwtSecret` that the
 * dispatcher is given.
 */
const { anonKey, jwtSecret } = supabaseCredentials("hats:base", "wool");
const files = new Map([
  ["/home/deno/functions/greet/index.ts", ""],
  ["/home/deno/functions/broken/index.ts", ""],
  ["/home/deno/function-env.json", JSON.stringify({ STRIPE: "wool", JWT_SECRET: "overridden" })],
]);
let answer: (request: Request) => Promise<Response>;

/** The runtime, in which functions answer with what they were started with. */
const runtime = {
  Deno: {
    env: { get: () => jwtSecret, toObject: () => ({ JWT_SECRET: jwtSecret }) },
    readTextFile: async (path: string) => files.get(path)!,
    stat: async (path: string) => (files.has(path) ? { isFile: true } : Promise.reject(new Error("NotFound"))),
    serve: (handler: typeof answer) => {
      answer = handler;
    },
  },
  EdgeRuntime: {
    userWorkers: {
      create: async ({ envVars, servicePath }: { envVars: [string, string][]; servicePath: string }) => {
        // Fails at creation, to reach the branch that answers 500.
        if (servicePath.endsWith("broken")) throw new Error("It has no code.");
        return { fetch: async () => Response.json({ servicePath, ...Object.fromEntries(envVars) }) };
      },
    },
  },
};

beforeAll(async () => {
  // The globals must be there before the import, because the dispatcher calls `Deno.serve` as it
  // loads.
  for (const [name, value] of Object.entries(runtime)) vi.stubGlobal(name, value);
  vi.spyOn(console, "error").mockReturnValue();
  await import("./dispatcher.ts");
});
afterAll(() => vi.unstubAllGlobals());

/**
 * Signs correctly whatever it is given, so a token made here is refused for its header or claims
 * and not for its signature.
 */
function token(header: object, claims: object): string {
  const parts = [header, claims].map((part) => Buffer.from(JSON.stringify(part)).toString("base64url")).join(".");
  return `${parts}.${createHmac("sha256", jwtSecret).update(parts).digest("base64url")}`;
}

const HS256 = { alg: "HS256" };
const now = Date.now() / 1000;

// The extra file also holds a `JWT_SECRET`, and the first row shows that the runtime's own value
// wins. A fourth part after the signature makes a token invalid, as does an `exp` given as text.
test.each([
  ["/greet", anonKey, 200, expect.objectContaining({ STRIPE: "wool", JWT_SECRET: jwtSecret })],
  ["/greet/more?x=1", token(HS256, {}), 200, expect.objectContaining({ SUPABASE_FUNCTION_SLUG: "greet" })],
  ["/__tarn_health__", anonKey, 200, { ready: true }],
  ["/broken", anonKey, 500, { error: "Function failed" }],
  ["/gone", anonKey, 404, { error: "Function not found" }],
  ["/a.b", anonKey, 404, { error: "Invalid function name" }],
  ["/", anonKey, 404, { error: "Invalid function name" }],
  ["/greet", "", 401, { error: "Invalid JWT" }],
  ["/greet", `${anonKey}x`, 401, { error: "Invalid JWT" }],
  ["/greet", `${anonKey}.x`, 401, { error: "Invalid JWT" }],
  ["/greet", token({ alg: "none" }, {}), 401, { error: "Invalid JWT" }],
  ["/greet", token(HS256, { exp: now - 9 }), 401, { error: "Invalid JWT" }],
  ["/greet", token(HS256, { exp: "2100" }), 401, { error: "Invalid JWT" }],
  ["/greet", token(HS256, { nbf: now + 99 }), 401, { error: "Invalid JWT" }],
])("%s with the token %s is answered with %i", async (path, bearer, status, body) => {
  const headers = { Authorization: `bearer ${bearer}` };
  const answered = await answer(new Request(`http://127.0.0.1:54327${path}`, { headers }));
  expect(answered.headers.get("Access-Control-Allow-Origin")).toBe("*");
  expect([answered.status, await answered.json()]).toEqual([status, body]);
});

test("browsers may ask first", async () => {
  // Sent without `Authorization`, as browsers leave it out of a preflight.
  const answered = await answer(new Request("http://127.0.0.1:54327/greet", { method: "OPTIONS" }));
  expect([answered.status, answered.headers.get("Access-Control-Allow-Methods")]).toEqual([
    200,
    expect.stringContaining("DELETE"),
  ]);
});
