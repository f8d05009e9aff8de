// Serves the project's edge functions, each in a worker of its own, to whoever has one of the stack's keys.

declare const Deno: {
  env: { get(name: string): string | undefined; toObject(): Record<string, string> };
  readTextFile(path: string): Promise<string>;
  stat(path: string): Promise<{ isFile: boolean }>;
  serve(answer: (request: Request) => Promise<Response>): void;
};
declare const EdgeRuntime: {
  userWorkers: {
    create(options: {
      servicePath: string;
      memoryLimitMb: number;
      workerTimeoutMs: number;
      noModuleCache: boolean;
      envVars: [name: string, value: string][];
    }): Promise<{ fetch(request: Request): Promise<Response> }>;
  };
};

const FUNCTIONS = "/home/deno/functions";
const EXTRA_ENV = "/home/deno/function-env.json";
const CORS = {
  "Access-Control-Allow-Origin": "*",
  "Access-Control-Allow-Headers": "authorization, apikey, content-type, x-client-info",
  "Access-Control-Allow-Methods": "GET, POST, PUT, PATCH, DELETE, OPTIONS",
};

const json = (status: number, body: object) => Response.json(body, { status, headers: CORS });

const bytesOf = (text: string) => new TextEncoder().encode(text);

function decoded(base64url: string): Uint8Array<ArrayBuffer> {
  // JWTs use the URL alphabet without padding; `atob` wants `+` and `/` but accepts missing
  // padding.
  const text = atob(base64url.replaceAll("-", "+").replaceAll("_", "/"));
  return Uint8Array.from(text, (character) => character.charCodeAt(0));
}

/** Whether the request brings a token that the stack signed and that holds now. */
async function isAllowed(request: Request): Promise<boolean> {
  const [, token = ""] = /^Bearer (.+)$/i.exec(request.headers.get("Authorization") ?? "") ?? [];
  const [header, claims, signature, ...others] = token.split(".");
  if (!header || !claims || !signature || others.length > 0) return false;
  try {
    // The claims are read before the signature is verified, but nothing is allowed on them alone:
    // `true` can come only from `verify` below.
    const [{ alg }, { exp, nbf }] = [header, claims].map((part) => JSON.parse(new TextDecoder().decode(decoded(part))));
    const now = Date.now() / 1000;
    // Pinned, so that a token cannot choose how it is checked, for instance with `none`.
    if (alg !== "HS256") return false;
    // Times are in seconds. One that is present must be a number, so `exp: "2100"` is refused
    // instead of being converted.
    if (exp !== undefined && !(typeof exp === "number" && exp > now)) return false;
    if (nbf !== undefined && !(typeof nbf === "number" && nbf <= now)) return false;
    const secret = bytesOf(Deno.env.get("JWT_SECRET") ?? "");
    const key = await crypto.subtle.importKey("raw", secret, { name: "HMAC", hash: "SHA-256" }, false, ["verify"]);
    // `await` keeps a rejection inside this `try`, where it counts as a refusal.
    return await crypto.subtle.verify("HMAC", key, decoded(signature), bytesOf(`${header}.${claims}`));
  } catch {
    return false; // It is no token at all.
  }
}

async function run(name: string, request: Request): Promise<Response> {
  // Read anew for each run; a missing or malformed file counts as no extra variables.
  const extra = await Deno.readTextFile(EXTRA_ENV)
    .then(JSON.parse)
    .catch(() => ({}));
  // Later entries win: the file cannot replace the runtime's variables, and the slug is set last.
  const env: Record<string, string> = { ...extra, ...Deno.env.toObject(), SUPABASE_FUNCTION_SLUG: name };
  const worker = await EdgeRuntime.userWorkers.create({
    servicePath: `${FUNCTIONS}/${name}`,
    memoryLimitMb: 150,
    workerTimeoutMs: 60_000,
    noModuleCache: true,
    envVars: Object.entries(env),
  });
  const answer = await worker.fetch(request);
  // A connection that changes its protocol has no answer to add to.
  if (answer.status < 200) return answer;
  // Copied so that it can be changed; a CORS header that the function set itself is kept.
  const headers = new Headers(answer.headers);
  for (const [header, value] of Object.entries(CORS)) if (!headers.has(header)) headers.set(header, value);
  return new Response(answer.body, { status: answer.status, statusText: answer.statusText, headers });
}

Deno.serve(async (request) => {
  // Comes before the token check, as a browser's preflight carries no `Authorization`.
  if (request.method === "OPTIONS") return new Response(null, { headers: CORS });
  if (!(await isAllowed(request))) return json(401, { error: "Invalid JWT" });
  // `/greet/more` splits into an empty text, `greet` and `more`, so the second piece names the
  // function.
  const name = new URL(request.url).pathname.split("/")[1] ?? "";
  // Placed after the token check, so a health probe needs a valid token too.
  if (name === "__tarn_health__") return json(200, { ready: true });
  // The name becomes part of a path, so dots, slashes and percent signs are not let through.
  if (!/^[A-Za-z0-9_-]+$/.test(name)) return json(404, { error: "Invalid function name" });
  const file = await Deno.stat(`${FUNCTIONS}/${name}/index.ts`).catch(() => null);
  if (!file?.isFile) return json(404, { error: "Function not found" });
  try {
    // `await` makes a rejected `run` land in the `catch`, where the log gets the details and the
    // caller a fixed message.
    return await run(name, request);
  } catch (error) {
    console.error("Function failed", name, error instanceof Error ? error.message : error);
    return json(500, { error: "Function failed" });
  }
});
