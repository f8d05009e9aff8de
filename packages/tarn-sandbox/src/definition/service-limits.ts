import { AppsYamlError } from "./apps-yaml-error.ts";
import { setting, stringList } from "./value-rules.ts";
import type { YamlMapping } from "./yaml-document.ts";

export const SERVICE_MAX_CPUS = 4;
export const SERVICE_MAX_MEMORY = "8g";
export const SERVICE_MAX_MEMORY_BYTES = 8 * 1024 ** 3;

/** What Docker gives every container, and three more that databases ask for. */
export const SERVICE_CAP_ADD_ALLOWLIST = [
  "AUDIT_WRITE",
  "CHOWN",
  "DAC_OVERRIDE",
  "FOWNER",
  "FSETID",
  "KILL",
  "MKNOD",
  "NET_BIND_SERVICE",
  "NET_RAW",
  "SETFCAP",
  "SETGID",
  "SETPCAP",
  "SETUID",
  "SYS_CHROOT",
  "IPC_LOCK",
  "SYS_NICE",
  "SYS_RESOURCE",
];

const SIZE_RE = /^(\d+(?:\.\d+)?)\s*([kmgtp]?)i?b?$/i;
const SIZE_UNITS = ["", "k", "m", "g", "t", "p"];

/** A number of CPUs as Docker takes it, or null. */
export function parseDockerCpus(text: string): number | null {
  const cpus = Number(text);
  return Number.isFinite(cpus) && cpus > 0 ? cpus : null;
}

/** The bytes of a size as Docker takes it, or null. Its units are powers of 1024, with or without "i". */
export function parseDockerSize(text: string): number | null {
  const [, amount, unit = ""] = SIZE_RE.exec(text.trim()) ?? [];
  const bytes = Number(amount) * 1024 ** SIZE_UNITS.indexOf(unit.toLowerCase());
  return bytes > 0 ? bytes : null;
}

/** Answers the text of `options.cpus` when a service may have that many. */
export function checkedServiceCpus(service: string, text: string): string {
  const at = `services.${service}.options.cpus`;
  const cpus = parseDockerCpus(text);
  if (cpus === null) throw new AppsYamlError(`${at} must be a positive number of CPUs, e.g. "2".`);
  if (cpus > SERVICE_MAX_CPUS)
    throw new AppsYamlError(
      `${at} may not exceed ${SERVICE_MAX_CPUS}: a sandbox service shares a node with other tenants.`,
    );
  return text;
}

/** Answers the text of a size option when a service may have that much. */
export function checkedServiceMemory(service: string, key: "memory" | "shmSize", text: string): string {
  const at = `services.${service}.options.${key}`;
  const bytes = parseDockerSize(text);
  if (bytes === null) throw new AppsYamlError(`${at} must be a size like "512m" or "4g".`);
  if (bytes > SERVICE_MAX_MEMORY_BYTES)
    throw new AppsYamlError(
      `${at} may not exceed ${SERVICE_MAX_MEMORY}: a sandbox service shares a node with other tenants.`,
    );
  return text;
}

export function normalizeServiceCap(name: string): string {
  return name.trim().toUpperCase().replace(/^CAP_/, "");
}

/** The capabilities that a service's options ask for; null when they don't say. */
export function parseServiceCapAdd(service: string, options: YamlMapping): string[] | null {
  const at = `services.${service}.options`;
  if (options.get("privileged") === true)
    throw new AppsYamlError(
      `${at}.privileged is not supported: a sandbox service shares a node with other tenants. Request the specific capability you need via capAdd instead.`,
    );
  const requested = setting(options, "capAdd", "cap_add");
  if (requested === null) return null;
  const names = stringList(requested, `${at}.capAdd`);
  const refused = names.filter((name) => !SERVICE_CAP_ADD_ALLOWLIST.includes(normalizeServiceCap(name)));
  if (refused.length > 0)
    throw new AppsYamlError(
      `${at}.capAdd may not request ${refused.join(", ")}. A sandbox service shares a node with other tenants, so only these are allowed: ${SERVICE_CAP_ADD_ALLOWLIST.join(", ")}.`,
    );
  return names.map(normalizeServiceCap);
}
