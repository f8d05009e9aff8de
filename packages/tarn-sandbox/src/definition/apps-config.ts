import type { SupabaseConfig } from "./supabase-config.ts";

/** What one repository's apps file declares. */
export type AppsConfig = {
  tools: ToolSpec[];
  /** Run as root when the tools image is built, after its packages. */
  rootCommands?: string[];
  languageServers: string[];
  /** For every app and setup command of the repository. */
  env: Record<string, string>;
  setup: string[];
  secretsFrom: SecretBinding[];
  secrets: SecretHints;
  apps: AppConfig[];
  services: ServiceConfig[];
  excluded?: ExcludedEntry[];
  desktop?: DesktopConfig;
  /** Tells of settings that nothing reads. */
  ignored?: string[];
};

export function emptyConfig(): AppsConfig {
  return { tools: [], languageServers: [], env: {}, setup: [], secretsFrom: [], secrets: {}, apps: [], services: [] };
}

/** A Nix package for the tools image. */
export type ToolSpec = {
  /** The entry as written. */
  spec: string;
  attrName: string;
  /** What follows "@". */
  requestedVersion: string | null;
};

/** Where to get each secret, by name; null without a hint. An apps file never holds the values. */
export type SecretHints = Record<string, string | null>;

/** An item of an outside secret source whose variables a repository or an app receives. */
export type SecretBinding = {
  source: "1password";
  item: string;
  /** Whether the item's notes are a dotenv text, or its fields the variables. */
  as: "note" | "fields";
};

/** A process of the repository that the sandbox doesn't run. */
export type ExcludedEntry = { name: string; path: string | null; reason: string };

/** A process of the repository that the sandbox runs: a server, a worker or a job. */
export type AppConfig = {
  name: string;
  /** The folder to run from; null for the repository's. */
  dirPath: string | null;
  /** The app is left out while this path of the repository is missing. */
  whenExists: string | null;
  port: number | null;
  /** Only when live reload listens on a port of its own. */
  hmrPort: number | null;
  /** The app sees the host `localhost`, and the public one in `X-Forwarded-Host`. */
  rewriteHost?: true;
  routes: AppRoute[];
  env: Record<string, string>;
  setup: string[];
  startup: string[];
  /** All must pass. Without any, an HTTP answer of whatever kind proves that the app listens. */
  health: AppHealthCheck[];
  secretsFrom: SecretBinding[];
  secrets: SecretHints;
  /** The services that the app waits for; absent for all of them. */
  needs?: string[];
};

/** How the preview host leads to an app. */
export type AppRoute =
  | { kind: "path"; path: string }
  /** Served as `<prefix>--<preview host>`. */
  | { kind: "prefix"; prefix: string }
  /** Served as `<subdomain>.<preview host>`. */
  | { kind: "subdomain"; subdomain: string };

export type AppHealthCheck =
  /** A GET on the app's port must succeed. */
  | { kind: "endpoint"; path: string }
  /** The file must exist in the app's folder. */
  | { kind: "exists"; path: string }
  /** Something must listen; null for the app's port. */
  | { kind: "tcp"; port: number | null };

/** A container beside the workspace's, which apps reach under its name. */
export type ServiceConfig = {
  name: string;
  image: string;
  environment: Record<string, string>;
  ports: string[];
  /** For every app and setup command of the sandbox, to reach the service. */
  connectionEnv: Record<string, string>;
  healthcheck: ServiceHealthcheck | null;
  options: ServiceOptions | null;
  supabase?: SupabaseConfig;
  /** How the sandbox runs a service that it adds itself. */
  managed?: ManagedService;
};

export type ManagedService = {
  /** Its image is built from this text, without any files beside it, and never pulled. */
  dockerfile?: string;
  /** A managed file, and where its container has a copy. */
  envSource?: string;
  envTarget?: string;
  /** A folder of the workspace, and where its container has a copy. */
  source?: string;
  sourceTarget?: string;
  /** Where the workspace has the certificate that it made for itself. */
  caTarget?: string;
  /** Of a database: under which URL the workspace's container reaches it. */
  databaseUrl?: string;
};

export type ServiceHealthcheck = {
  /** The command, in any of Docker's forms. */
  test: string[];
  interval?: string;
  timeout?: string;
  startPeriod?: string;
  retries?: number;
};

export type ServiceOptions = {
  memory?: string;
  cpus?: string;
  shmSize?: string;
  ulimits?: string[];
  /** The container's folders that outlive it. */
  dataPaths?: string[];
  /** Linux capabilities, without `CAP_`. */
  capAdd?: string[];
};

/** A screen for programs that open windows of their own. */
export type DesktopConfig = {
  provider: "virtual" | "host" | "remote";
  os: "linux" | "macos" | "windows";
  screen: { width: number; height: number };
  /** Where the preview shows the screen; null for nowhere. */
  view: { kind: "auto" } | { kind: "prefix"; prefix: string } | null;
};
