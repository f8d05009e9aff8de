/*
 * Checks a service that uses the Supabase preset and answers its settings with defaults filled in.
 * The YAML value is first turned from Maps and bigints into plain objects and numbers, then run
 * through one strict schema built from the smaller ones above it, where unknown keys are errors.
 * Problems found by the schema are joined into a single AppsYamlError. A rule that spans `api` and
 * `bindings` is checked only afterwards, on the parsed result.
 */
import { z } from "zod";
import { validateSecretName } from "#shared/product/secret-name.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { ENV_KEY_RE, NAME_RE } from "./value-rules.ts";
import type { YamlMapping, YamlValue } from "./yaml-document.ts";

const PATH_MAX = 240;
/**
 * The lookahead bars "." and ".." as whole parts, while names such as ".config" pass. Since a part
 * needs at least one character, a leading, trailing or doubled slash fails as well.
 */
const PATH_PART_RE = /^(?!\.{1,2}$)[A-Za-z0-9_.-]+$/;
const PATH_OR_GLOB_PART_RE = /^(?!\.{1,2}$)[A-Za-z0-9_.*-]+$/;

function isPath(path: string, lastPart: RegExp): boolean {
  const parts = path.split("/");
  return path.length <= PATH_MAX && lastPart.test(parts.pop()!) && parts.every((part) => PATH_PART_RE.test(part));
}

const relativePath = z
  .string()
  .refine((path) => isPath(path, PATH_PART_RE), "must be a relative path without parent traversal");
const seedPath = z
  .string()
  .refine(
    (path) => isPath(path, PATH_OR_GLOB_PART_RE),
    "must be a relative path (a * glob is allowed in the file name) without parent traversal",
  );

const PLATFORM_SCHEMAS = [
  "auth",
  "storage",
  "extensions",
  "graphql",
  "realtime",
  "vault",
  "pgsodium",
  "pgsodium_masks",
  "net",
  "cron",
  "pgbouncer",
  "supabase_functions",
  "supabase_migrations",
  "information_schema",
  "tarn_supabase",
];
/**
 * One character plus up to 62 more keeps within PostgreSQL's limit of 63 for a name.
 */
const schemaName = z
  .string()
  .regex(/^[a-z_][a-z0-9_]{0,62}$/, "must be a lowercase PostgreSQL schema name")
  .refine(
    (name) => !PLATFORM_SCHEMAS.includes(name) && !name.startsWith("pg_"),
    "is a platform schema and cannot be exposed through the REST API",
  );

/**
 * Units follow their spelling: "1kb" is 1000 bytes, "1kib" is 1024.
 */
const BYTES = { b: 1, kb: 1e3, mb: 1e6, gb: 1e9, kib: 1024, mib: 1024 ** 2, gib: 1024 ** 3 };
const fileSize = z.union([z.int().positive(), z.string()]).transform((size, context) => {
  if (typeof size === "number") return size;
  const [, amount, unit = ""] = /^(\d+(?:\.\d+)?)\s*([a-z]+)$/.exec(size.trim().toLowerCase()) ?? [];
  // "50MiB" is lowercased and gives 50 × 1024² = 52428800. A text without a unit, or with an
  // unknown one, becomes 0 and is refused below; hasOwn keeps inherited names such as
  // "constructor" from passing as units.
  const bytes = Object.hasOwn(BYTES, unit) ? Math.round(Number(amount) * BYTES[unit as keyof typeof BYTES]) : 0;
  if (Number.isSafeInteger(bytes) && bytes > 0) return bytes;
  context.addIssue("must be bytes or a size like 50MiB");
  // Only satisfies the return type; the issue added before it is what makes the parse fail.
  return z.NEVER;
});

const AUTH_URL_MAX = 500;
/**
 * The global flag gives this pattern a position that test() and exec() would carry from call to
 * call. replace() starts from the beginning each time.
 */
const TEMPLATE_RE = /\{\{\s*tarn\.[A-Za-z_][A-Za-z0-9_]*\s*\}\}/g;
const authUrl = (allowsGlobs: boolean) =>
  z
    .string()
    .max(AUTH_URL_MAX, { abort: true })
    .superRefine((text, context) => {
      const url = text.replace(TEMPLATE_RE, "https://tarn.example");
      if (url.includes("{{")) context.addIssue("only {{ tarn.NAME }} templates are supported");
      else if (!allowsGlobs && url.includes("*")) context.addIssue("must not contain globs");
      else if (!URL.canParse(url.replaceAll("*", "a"))) context.addIssue("must be an absolute URL, or omit it");
    });

const hookUri = z
  .string()
  .regex(
    /^pg-functions:\/\/postgres\/[a-z_][a-z0-9_]{0,62}\/[a-z_][a-z0-9_]{0,62}$/,
    "must be pg-functions://postgres/<schema>/<function>",
  )
  .optional();

const variableName = z.string().regex(ENV_KEY_RE);

const testNumbers = z.record(z.string(), z.string()).superRefine((codes, context) => {
  const entries = Object.entries(codes);
  if (entries.length < 1 || entries.length > 50) context.addIssue("needs 1-50 numbers");
  for (const [number, code] of entries) {
    // The number is the key in the record, so using it as the path lets the message say which
    // entry is wrong.
    const path = [number];
    if (!/^\+?\d{6,15}$/.test(number)) context.addIssue({ code: "custom", path, message: "must be a phone number" });
    if (!/^\d{6,10}$/.test(code)) context.addIssue({ code: "custom", path, message: "must be a numeric code" });
  }
});

/** What the stack can tell apps about itself. */
export const SUPABASE_OUTPUTS = [
  "url",
  "https_url",
  "anon_key",
  "service_role_key",
  "database_url",
  "ca_cert",
  "mail_url",
  "smtp_host",
  "smtp_port",
] as const;
const outputs = z.enum(SUPABASE_OUTPUTS);
const BROWSER_OUTPUTS = ["url", "anon_key"];
/**
 * Outputs that a server binding may use, but not under a variable name that build tools would
 * publish.
 */
const PRIVILEGED_OUTPUTS = ["service_role_key", "database_url"];

const binding = z
  .strictObject({
    app: z.string().regex(NAME_RE),
    access: z.enum(["server", "browser"]),
    env: z.record(variableName, outputs),
    /** A file of the app in which the variables are kept up to date as well. */
    env_file: z
      .string()
      .regex(/^\.(?:env|dev\.vars)(?:\.[A-Za-z0-9_-]+)?$/)
      .optional(),
  })
  .superRefine(({ access, env }, context) => {
    const bound = Object.entries(env);
    const path = ["env"];
    // Raised once per binding however many outputs break the rule, whereas the loop below reports
    // each variable by name.
    if (access === "browser" && bound.some(([, output]) => !BROWSER_OUTPUTS.includes(output)))
      context.addIssue({ code: "custom", path, message: "browser bindings may only use url and anon_key" });
    for (const [name, output] of bound)
      if (PRIVILEGED_OUTPUTS.includes(output) && isExposedToBrowsers(name)) {
        const message = `privileged output cannot bind to public variable ${name}`;
        context.addIssue({ code: "custom", path, message });
      }
  });

/** Whether web build tools put the variable into pages. They go by what the name begins with, in capitals. */
function isExposedToBrowsers(name: string): boolean {
  // Only the leading run of capitals and underscores is judged: "VITE_key1" is checked as "VITE_".
  // The pattern also matches an empty run, so exec() can't return null here.
  const verdict = validateSecretName(/^[A-Z_]{0,100}/.exec(name)![0]);
  // A name refused for another reason doesn't count as exposed.
  return !verdict.ok && verdict.reason === "browser";
}

const bucket = z.strictObject({
  name: z.string().regex(/^[a-z0-9][a-z0-9_-]{0,62}$/),
  public: z.boolean().default(false),
  file_size_limit: fileSize.optional(),
  allowed_mime_types: z
    .array(
      z.string().regex(/^[A-Za-z0-9.+-]+\/(?:\*|[A-Za-z0-9.+-]+)$/, "must be a MIME type such as image/png or image/*"),
    )
    .min(1)
    .max(50)
    .optional(),
});

/** A service that asks for the managed Supabase stack, with the defaults applied. */
export const supabaseConfigSchema = z.strictObject({
  preset: z.literal("supabase"),
  version: z.literal(1),
  api: z
    .strictObject({
      routes: z.literal("same-origin").optional(),
      schemas: z.array(schemaName).min(1).max(20).optional(),
    })
    .optional(),
  migrations: relativePath.optional(),
  seed: z
    .union([seedPath, z.array(seedPath).min(1).max(20)])
    .transform((seed) => (typeof seed === "string" ? [seed] : seed))
    .optional(),
  realtime: z.boolean().default(false),
  functions: z
    .strictObject({
      path: relativePath,
      env: z.record(variableName, z.string()).default({}),
      secrets: z.array(variableName).default([]),
    })
    .optional(),
  storage: z.strictObject({ buckets: z.array(bucket).default([]) }).default({ buckets: [] }),
  auth: z
    .strictObject({
      site_url: authUrl(false).optional(),
      redirect_urls: z.array(authUrl(true)).max(20).default([]),
      auto_confirm: z.boolean().default(true),
      enable_signup: z.boolean().default(true),
      anonymous_sign_ins: z.boolean().default(false),
      phone: z.strictObject({ test_otp: testNumbers }).optional(),
      hooks: z
        .strictObject({
          custom_access_token: hookUri,
          mfa_verification_attempt: hookUri,
          password_verification_attempt: hookUri,
        })
        .optional(),
    })
    .optional(),
  bindings: z.array(binding).default([]),
});
/**
 * The type after parsing, not the one users write: `seed` is a list even when given as one path,
 * and a bucket's size limit is a number of bytes.
 */
export type SupabaseConfig = z.infer<typeof supabaseConfigSchema>;

/** Reads a service that has a preset. All that is wrong with it is told at once. */
export function parseSupabaseConfig(service: string, settings: YamlMapping): SupabaseConfig {
  const parsed = supabaseConfigSchema.safeParse(plain(settings));
  if (!parsed.success) {
    const { issues } = parsed.error;
    const told = issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; ");
    // The second argument is the dotted place of the first issue alone, such as
    // "services.db.bindings.0.env", a form that settingLine can follow.
    throw new AppsYamlError(`services.${service}: ${told}`, ["services", service, ...issues[0]!.path].join("."));
  }
  const { api, bindings } = parsed.data;
  // A binding's own schema sees only that binding, so this rule has to wait until both parts are
  // parsed. `routes` has just one valid value, which is why its presence is enough.
  if (bindings.some(({ access }) => access === "browser") && !api?.routes)
    throw new AppsYamlError(`services.${service}.api.routes: same-origin is required for browser bindings`);
  return parsed.data;
}

/** The value as schemas take it. */
function plain(value: YamlValue): unknown {
  // Schemas such as z.literal(1) and z.int() compare with numbers, and 1n would fail them.
  if (typeof value === "bigint") return Number(value);
  if (Array.isArray(value)) return value.map(plain);
  return value instanceof Map ? Object.fromEntries(Array.from(value, ([key, item]) => [key, plain(item)])) : value;
}
