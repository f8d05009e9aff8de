import { LEGACY_KEYS } from "./legacy-secret-keys.ts";
import type { YamlMapping, YamlValue } from "./yaml-document.ts";

/** Enough for the person to see what is wrong with the file. */
const MAX_TOLD = 20;

type Level = {
  known: readonly string[];
  /** What people write by the habit of other formats, and what they mean by it. */
  meant?: Readonly<Record<string, string>>;
};

const FILE: Level = {
  known: [
    "tools",
    "language_servers",
    "env",
    "setup",
    "secrets_from",
    "services",
    "secrets",
    "excluded",
    "desktop",
    "apps",
  ],
  meant: { environment: "env", languageServers: "language_servers", packages: "tools", secretsFrom: "secrets_from" },
};

const APP: Level = {
  known: [
    "dir_path",
    "dirPath",
    "when",
    "port",
    "hmr_port",
    "hmrPort",
    "rewrite_host",
    "rewriteHost",
    "routes",
    "env",
    "setup",
    "startup",
    "health",
    "secrets_from",
    "secrets",
    "needs",
  ],
  meant: {
    command: "startup",
    cmd: "startup",
    run: "startup",
    start: "startup",
    build: "setup",
    install: "setup",
    cwd: "dir_path",
    dir: "dir_path",
    path: "dir_path",
    working_dir: "dir_path",
    depends_on: "needs",
    environment: "env",
    healthcheck: "health",
    ports: "port",
    route: "routes",
  },
};

const SERVICE: Level = {
  known: ["image", "environment", "ports", "connectionEnv", "connection_env", "healthcheck", "options"],
  meant: {
    cap_add: "options.capAdd",
    cpus: "options.cpus",
    env: "environment",
    health: "healthcheck",
    mem_limit: "options.memory",
    memory: "options.memory",
    port: "ports",
    shm_size: "options.shmSize",
    ulimits: "options.ulimits",
    volumes: "options.dataPaths",
  },
};

const OPTIONS: Level = {
  known: ["memory", "cpus", "shmSize", "shm_size", "ulimits", "dataPaths", "capAdd", "cap_add", "privileged"],
  meant: { data_paths: "dataPaths", volumes: "dataPaths" },
};

const HEALTHCHECK: Level = { known: ["test", "interval", "timeout", "start_period", "startPeriod", "retries"] };

/**
 * The settings of an apps file that nothing reads, each with a sentence that says so. Files may hold them, since other
 * tools can have a use for them, but who wrote one most likely expects it to work.
 */
export function ignoredSettings(document: YamlMapping): string[] {
  const told: string[] = [];
  const look = (value: YamlValue, { known, meant = {} }: Level, at: string) => {
    if (!(value instanceof Map)) return;
    for (const key of value.keys()) {
      // By custom, these hold what the file uses elsewhere.
      const holdsParts = at === "" && key.startsWith("x-");
      if (told.length === MAX_TOLD || known.includes(key) || LEGACY_KEYS.has(key) || holdsParts) continue;
      const hint = Object.hasOwn(meant, key) ? ` Use ${meant[key]}.` : "";
      told.push(`${at}${key} is not a setting and has no effect.${hint}`);
    }
  };

  look(document, FILE, "");
  for (const [name, app] of entriesOf(document.get("apps"))) look(app, APP, `apps.${name}.`);
  for (const [name, service] of entriesOf(document.get("services"))) {
    // A preset refuses what it does not know.
    if (!(service instanceof Map) || service.has("preset")) continue;
    const at = `services.${name}.`;
    look(service, SERVICE, at);
    look(service.get("options") ?? null, OPTIONS, `${at}options.`);
    look(service.get("healthcheck") ?? null, HEALTHCHECK, `${at}healthcheck.`);
  }
  return told;
}

function entriesOf(value: YamlValue | undefined): Iterable<[string, YamlValue]> {
  return value instanceof Map ? value : [];
}
