import type { DbConnectionSummary, DbEngineKind } from "#shared/db-browser/types.ts";
import { dbConnectionId } from "#shared/db-browser/types.ts";
import type { DbOp } from "./adapters/types.ts";
import { shellSingleQuote } from "./identifiers.ts";

/** What the sandbox knows of a service that its apps files declare, or that a preset adds. */
export interface DeclaredService {
  /** Also its host name in the workspace's container. */
  name: string;
  image?: string;
  /** Of its own container. */
  environment: Readonly<Record<string, string>>;
  /** What the apps get to reach it. */
  connectionEnv: Readonly<Record<string, string>>;
  /** Of a service that the sandbox adds itself. Only one with an address is a database. */
  managed?: { databaseUrl?: string };
}

/** The engine of a service, and the URL under which its client reaches it from the workspace's container. */
export interface ServiceEngine {
  kind: Exclude<DbEngineKind, "sqlite">;
  /** The variable that holds the URL. Null when the URL follows from the service itself. */
  envVar: string | null;
  url: string;
}

export type LiveServices = ReadonlyMap<string, "ready" | "stopped">;

type Family = "postgres" | "mysql" | "opensearch" | "elasticsearch" | "mongodb" | "redis";

const POSTGRES_URL_RE = /^postgres(?:ql)?:\/\//i;
const MYSQL_URL_RE = /^(?:mysql|mariadb)2?:\/\//i;
const HTTP_URL_RE = /^https?:\/\//i;
const MONGO_URL_RE = /^mongodb(?:\+srv)?:\/\//i;
const REDIS_URL_RE = /^rediss?:\/\//i;
const SEARCH_URL_KEY_RE = /^(?:ELASTIC|ELASTICSEARCH|ES|OPENSEARCH|OS|SEARCH)(?:_[A-Z0-9]+)*_URL$/i;

/** In the order in which an image is tried. PostgREST only serves a database, and is none. */
const IMAGES: readonly [Family, RegExp][] = [
  [
    "postgres",
    /(?:^|\/)(?:postgres(?!t(?:[:@/]|$))|postgis)|timescale|pgvector|bitnami\/postgresql|supabase\/postgres/i,
  ],
  ["mysql", /(?:^|\/)(?:mysql|mariadb|percona)|bitnami\/(?:mysql|mariadb)/i],
  ["opensearch", /(?:^|\/)opensearch(?:[:@]|$)/i],
  ["elasticsearch", /(?:^|\/)elasticsearch(?:[:@]|$)/i],
  ["mongodb", /(?:^|\/)mongo(?:db)?(?:[:@]|$)|bitnami\/mongodb|mongodb\/mongodb-community-server/i],
  ["redis", /(?:^|\/)(?:redis(?:-stack(?:-server)?)?|valkey)(?:[:@]|$)|valkey\/valkey|bitnami\/(?:redis|valkey)/i],
];

/** Null for a service that is no database, or none that the browser knows. */
export function detectServiceEngine(service: DeclaredService): ServiceEngine | null {
  if (service.managed) {
    const { databaseUrl } = service.managed;
    return databaseUrl === undefined ? null : { kind: "postgres", envVar: null, url: databaseUrl };
  }
  const family = IMAGES.find(([, image]) => image.test(service.image ?? ""))?.[0];
  const isSearch = family === "opensearch" || family === "elasticsearch";
  const connected = (matches: (url: string, name: string) => boolean) => connectionUrl(service, matches);

  const postgres = connected((url) => POSTGRES_URL_RE.test(url));
  if (postgres) return { kind: "postgres", ...postgres };
  const mysql = connected((url) => MYSQL_URL_RE.test(url));
  if (mysql) return { kind: "mysql", ...mysql };
  const search = connected((url, name) => HTTP_URL_RE.test(url) && (isSearch || SEARCH_URL_KEY_RE.test(name)));
  if (search) return { kind: isSearch ? family : searchKindOf(search.envVar), ...search };
  const mongodb = connected((url) => MONGO_URL_RE.test(url));
  if (mongodb) return { kind: "mongodb", ...mongodb };
  const redis = connected((url) => REDIS_URL_RE.test(url));
  if (redis) return { kind: "redis", ...redis };

  return family ? { kind: family, envVar: null, url: urlOfImage[family](service) } : null;
}

/** The variable that matches, before others one that is named as a URL. */
function connectionUrl(
  { connectionEnv }: DeclaredService,
  matches: (url: string, name: string) => boolean,
): { envVar: string; url: string } | null {
  const candidates = Object.entries(connectionEnv).filter(([name, url]) => matches(url, name));
  const chosen = candidates.find(([name]) => /_URL$/i.test(name)) ?? candidates[0];
  return chosen ? { envVar: chosen[0], url: chosen[1] } : null;
}

function searchKindOf(variable: string): "opensearch" | "elasticsearch" {
  return /opensearch|(?:^|_)OS_/i.test(variable) ? "opensearch" : "elasticsearch";
}

/** For a service that names no URL: what its image makes of its environment. */
const urlOfImage: Record<Family, (service: DeclaredService) => string> = {
  postgres({ environment: env, name }) {
    const user = env["POSTGRES_USER"] || "postgres";
    const database = env["POSTGRES_DB"] || user;
    return `postgres://${credentials(user, env["POSTGRES_PASSWORD"])}${name}:5432/${database}`;
  },
  mysql({ environment: env, name }) {
    const user = env["MYSQL_USER"] ?? env["MARIADB_USER"];
    const password = user
      ? (env["MYSQL_PASSWORD"] ?? env["MARIADB_PASSWORD"])
      : (env["MYSQL_ROOT_PASSWORD"] ?? env["MARIADB_ROOT_PASSWORD"]);
    const database = env["MYSQL_DATABASE"] ?? env["MARIADB_DATABASE"] ?? "";
    return `mysql://${credentials(user ?? "root", password)}${name}:3306/${database}`;
  },
  opensearch({ environment: env, name }) {
    if (env["plugins.security.disabled"] === "true" || env["DISABLE_SECURITY_PLUGIN"] === "true")
      return `http://${name}:9200`;
    const password = env["OPENSEARCH_INITIAL_ADMIN_PASSWORD"];
    return `https://${password ? credentials("admin", password) : ""}${name}:9200`;
  },
  elasticsearch({ environment: env, name }) {
    const password = env["ELASTIC_PASSWORD"];
    if (!password || env["xpack.security.enabled"] === "false") return `http://${name}:9200`;
    return `https://${credentials("elastic", password)}${name}:9200`;
  },
  mongodb({ environment: env, name }) {
    const user =
      env["MONGO_INITDB_ROOT_USERNAME"] ?? env["MONGODB_ROOT_USER"] ?? (env["MONGODB_ROOT_PASSWORD"] ? "root" : "");
    const password = env["MONGO_INITDB_ROOT_PASSWORD"] ?? env["MONGODB_ROOT_PASSWORD"];
    const database = env["MONGO_INITDB_DATABASE"] ?? env["MONGODB_DATABASE"] ?? "test";
    return `mongodb://${credentials(user, password)}${name}:27017/${database}${user ? "?authSource=admin" : ""}`;
  },
  redis({ environment: env, name }) {
    const password = env["REDIS_PASSWORD"] ?? env["VALKEY_PASSWORD"];
    return `redis://${password ? `:${encodeURIComponent(password)}@` : ""}${name}:6379`;
  },
};

function credentials(user: string, password: string | undefined): string {
  if (!user) return "";
  return `${encodeURIComponent(user)}${password ? `:${encodeURIComponent(password)}` : ""}@`;
}

/** The databases among the services. Without the live services nobody knows which of them run. */
export function connectionsFromServices(
  services: readonly DeclaredService[],
  live?: LiveServices,
): DbConnectionSummary[] {
  return services.flatMap((service) => {
    const engine = detectServiceEngine(service);
    if (!engine) return [];
    const ref = { source: "service", name: service.name } as const;
    return {
      id: dbConnectionId(ref),
      ref,
      kind: engine.kind,
      label: service.name,
      // The tag of an image that is built here says nothing to the person.
      detail: (service.image ?? "").replace(service.managed ? /:.*$/ : "", ""),
      envVar: engine.envVar,
      status: live ? (live.get(service.name) ?? "stopped") : "unknown",
    };
  });
}

const SQLITE_SCAN_LIMIT = 400;
const SQLITE_MAX_FILES = 50;
/** With what a SQLite file begins. */
const SQLITE_HEADER = "SQLite format 3";

/** Lists the SQLite files below the root, each as its size, a tab and its path. */
export function sqliteDiscoveryOp(workspaceRoot: string): DbOp {
  const script = `set -u
find ${shellSingleQuote(workspaceRoot)} -type d \\( -name node_modules -o -name .git \\) -prune \\
  -o -type f \\( -name '*.sqlite' -o -name '*.sqlite3' -o -name '*.db' \\) -print 2>/dev/null |
head -n ${SQLITE_SCAN_LIMIT} |
while IFS= read -r path; do
  [ "$(head -c ${SQLITE_HEADER.length} "$path" 2>/dev/null | tr -d '\\0')" = '${SQLITE_HEADER}' ] || continue
  printf '%s\\t%s\\n' "$(wc -c < "$path" | tr -d ' ')" "$path"
done |
head -n ${SQLITE_MAX_FILES}
`;
  return { argv: ["bash", "-lc", script], stdin: "" };
}

export function parseSqliteDiscovery(stdout: string, workspaceRoot: string): DbConnectionSummary[] {
  const inside = `${workspaceRoot.replace(/\/+$/, "")}/`;
  const files = stdout.split("\n").flatMap((line): DbConnectionSummary | [] => {
    const tab = line.indexOf("\t");
    const path = line.slice(tab + 1).trim();
    if (tab < 1 || !path.startsWith(inside) || path === inside) return [];
    const size = Number(line.slice(0, tab).trim());
    const relative = path.slice(inside.length);
    const ref = { source: "file", path: relative } as const;
    return {
      id: dbConnectionId(ref),
      ref,
      kind: "sqlite",
      label: relative,
      detail: Number.isNaN(size) ? "SQLite file" : formatBytes(size),
      envVar: null,
      status: "ready",
    };
  });
  return files.slice(0, SQLITE_MAX_FILES);
}

/** Where the container has the file that the window names. Null for a path that could lead elsewhere. */
export function resolveWorkspaceFilePath(workspaceRoot: string, relativePath: string): string | null {
  const path = relativePath.trim();
  if (/[\0\\]/.test(path) || path.split("/").some((part) => ["", ".", ".."].includes(part))) return null;
  return `${workspaceRoot.replace(/\/+$/, "")}/${path}`;
}

const SIZE_UNITS = ["B", "KB", "MB", "GB", "TB"];

export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes < 0) return "—";
  let value = bytes;
  let unit = 0;
  for (; value >= 1_024 && unit < SIZE_UNITS.length - 1; unit++) value /= 1_024;
  const rounded = unit === 0 || value >= 100 ? Math.round(value) : Math.round(value * 10) / 10;
  return `${rounded} ${SIZE_UNITS[unit]}`;
}
