import type { Env } from "../plan/env-layers.ts";
import { authUrls } from "./auth-urls.ts";
import { gatewayConfig } from "./gateway-config.ts";
import type { SupabasePart } from "./images.ts";
import { API_URL, databaseUrl, REALTIME_TENANT, SUPABASE_PORTS, type SupabaseStack } from "./stack.ts";

const JWT_SECONDS = "3600";
const VERIFY_PATH = "/auth/v1/verify";

/**
 * The variables that the parts of a stack run with. Nothing of the preview's address is in them: it changes, and every
 * change would make the containers anew.
 */
export const partEnvironment: Record<SupabasePart, (stack: SupabaseStack) => Env> = {
  db: ({ credentials }) => ({
    POSTGRES_HOST: "/var/run/postgresql",
    POSTGRES_PORT: String(SUPABASE_PORTS.db),
    POSTGRES_DB: "postgres",
    POSTGRES_PASSWORD: credentials.databasePassword,
    PGPORT: String(SUPABASE_PORTS.db),
    PGDATABASE: "postgres",
    PGPASSWORD: credentials.databasePassword,
    JWT_SECRET: credentials.jwtSecret,
    JWT_EXP: JWT_SECONDS,
  }),

  rest: (stack) => ({
    PGRST_SERVER_HOST: "127.0.0.1",
    PGRST_SERVER_PORT: String(SUPABASE_PORTS.rest),
    PGRST_DB_URI: databaseUrl("authenticator", stack),
    PGRST_DB_SCHEMAS: "public",
    PGRST_DB_ANON_ROLE: "anon",
    PGRST_JWT_SECRET: stack.credentials.jwtSecret,
    PGRST_APP_SETTINGS_JWT_SECRET: stack.credentials.jwtSecret,
    PGRST_APP_SETTINGS_JWT_EXP: JWT_SECONDS,
  }),

  auth: (stack) => ({
    GOTRUE_API_HOST: "127.0.0.1",
    GOTRUE_API_PORT: String(SUPABASE_PORTS.auth),
    GOTRUE_DB_DRIVER: "postgres",
    GOTRUE_DB_DATABASE_URL: databaseUrl("supabase_auth_admin", stack),
    ...authUrls(API_URL, stack.config, {}),
    GOTRUE_JWT_SECRET: stack.credentials.jwtSecret,
    GOTRUE_JWT_EXP: JWT_SECONDS,
    GOTRUE_JWT_AUD: "authenticated",
    GOTRUE_JWT_DEFAULT_GROUP_NAME: "authenticated",
    GOTRUE_JWT_ADMIN_ROLES: "service_role",
    GOTRUE_EXTERNAL_EMAIL_ENABLED: "true",
    GOTRUE_SMTP_HOST: "127.0.0.1",
    GOTRUE_SMTP_PORT: String(SUPABASE_PORTS.smtp),
    GOTRUE_SMTP_ADMIN_EMAIL: "supabase@localhost",
    GOTRUE_SMTP_SENDER_NAME: "Supabase (local)",
    GOTRUE_SMTP_MAX_FREQUENCY: "1s",
    GOTRUE_RATE_LIMIT_EMAIL_SENT: "1000",
    GOTRUE_MAILER_URLPATHS_INVITE: VERIFY_PATH,
    GOTRUE_MAILER_URLPATHS_CONFIRMATION: VERIFY_PATH,
    GOTRUE_MAILER_URLPATHS_RECOVERY: VERIFY_PATH,
    GOTRUE_MAILER_URLPATHS_EMAIL_CHANGE: VERIFY_PATH,
    ...signInEnvironment(stack),
  }),

  storage: (stack) => ({
    SERVER_HOST: "127.0.0.1",
    SERVER_PORT: String(SUPABASE_PORTS.storage),
    ANON_KEY: stack.credentials.anonKey,
    SERVICE_KEY: stack.credentials.serviceKey,
    AUTH_JWT_SECRET: stack.credentials.jwtSecret,
    DATABASE_URL: databaseUrl("supabase_storage_admin", stack),
    POSTGREST_URL: `http://127.0.0.1:${SUPABASE_PORTS.rest}`,
    STORAGE_BACKEND: "file",
    FILE_STORAGE_BACKEND_PATH: "/var/lib/storage",
    FILE_SIZE_LIMIT: "52428800",
    TENANT_ID: "tarn",
    GLOBAL_S3_BUCKET: "tarn",
    REGION: "local",
    ENABLE_IMAGE_TRANSFORMATION: "false",
  }),

  mail: () => ({
    MP_SMTP_BIND_ADDR: `127.0.0.1:${SUPABASE_PORTS.smtp}`,
    // The person reads the mails through the preview.
    MP_UI_BIND_ADDR: `0.0.0.0:${SUPABASE_PORTS.mail}`,
    MP_SMTP_AUTH_ACCEPT_ANY: "true",
    MP_SMTP_AUTH_ALLOW_INSECURE: "true",
    MP_MAX_MESSAGES: "500",
  }),

  realtime: ({ credentials }) => ({
    PORT: String(SUPABASE_PORTS.realtime),
    APP_NAME: "realtime",
    DB_HOST: "127.0.0.1",
    DB_PORT: String(SUPABASE_PORTS.db),
    DB_NAME: "postgres",
    DB_USER: "supabase_admin",
    DB_PASSWORD: credentials.databasePassword,
    DB_AFTER_CONNECT_QUERY: "SET search_path TO _realtime",
    DB_ENC_KEY: credentials.realtimeEncryptionKey,
    API_JWT_SECRET: credentials.jwtSecret,
    METRICS_JWT_SECRET: credentials.jwtSecret,
    SECRET_KEY_BASE: credentials.realtimeKeyBase,
    SELF_HOST_TENANT_NAME: REALTIME_TENANT,
    SEED_SELF_HOST: "true",
    RUN_JANITOR: "true",
    ERL_AFLAGS: "-proto_dist inet_tcp",
    DNS_NODES: "''",
    RLIMIT_NOFILE: "10000",
  }),

  functions: (stack) => ({
    ...stack.config.functions?.env,
    JWT_SECRET: stack.credentials.jwtSecret,
    SUPABASE_URL: API_URL,
    SUPABASE_ANON_KEY: stack.credentials.anonKey,
    SUPABASE_SERVICE_ROLE_KEY: stack.credentials.serviceKey,
    SUPABASE_DB_URL: databaseUrl("postgres", stack),
  }),

  gateway: (stack) => ({
    KONG_DATABASE: "off",
    KONG_DECLARATIVE_CONFIG_STRING: JSON.stringify(gatewayConfig(stack)),
    KONG_PROXY_LISTEN: [
      `${stack.config.api?.routes ? "0.0.0.0" : "127.0.0.1"}:${SUPABASE_PORTS.api}`,
      `127.0.0.1:${SUPABASE_PORTS.https} ssl`,
    ].join(", "),
    KONG_SSL_CERT: "/tmp/tarn-tls/cert.pem",
    KONG_SSL_CERT_KEY: "/tmp/tarn-tls/key.pem",
    // All of them would take ports of the sandbox.
    KONG_ADMIN_LISTEN: "off",
    KONG_ADMIN_GUI_LISTEN: "off",
    KONG_STATUS_LISTEN: "off",
    KONG_NGINX_WORKER_PROCESSES: "1",
    KONG_ANONYMOUS_REPORTS: "off",
    KONG_PROXY_ACCESS_LOG: "/dev/stdout",
    KONG_PROXY_ERROR_LOG: "/dev/stderr",
  }),
};

function signInEnvironment({ config: { auth } }: SupabaseStack): Env {
  const { anonymous_sign_ins = false, auto_confirm = true, enable_signup = true, hooks = {}, phone } = auth ?? {};
  const codes = Object.entries(phone?.test_otp ?? {}).map(([number, code]) => `${number.replace("+", "")}:${code}`);
  return {
    GOTRUE_MAILER_AUTOCONFIRM: String(auto_confirm),
    GOTRUE_DISABLE_SIGNUP: String(!enable_signup),
    GOTRUE_EXTERNAL_ANONYMOUS_USERS_ENABLED: String(anonymous_sign_ins),
    ...(phone && { GOTRUE_EXTERNAL_PHONE_ENABLED: "true", GOTRUE_SMS_TEST_OTP: codes.join(",") }),
    ...Object.fromEntries(
      Object.entries(hooks).flatMap(([hook, uri]) =>
        uri
          ? [
              [`GOTRUE_HOOK_${hook.toUpperCase()}_ENABLED`, "true"],
              [`GOTRUE_HOOK_${hook.toUpperCase()}_URI`, uri],
            ]
          : [],
      ),
    ),
  };
}
