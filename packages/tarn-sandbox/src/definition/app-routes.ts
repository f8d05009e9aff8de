/*
 * Turns the `routes` and `health` lists of an app, as they come from the YAML document, into typed
 * routes and checks. Both readers take null as an empty list and demand a mapping for each item.
 * `onlySetting` then picks the one key that says what kind of item it is, and a checker for that
 * kind reads the value. Each message begins with the path of the setting at fault, because
 * `AppsYamlError` takes its `setting` from the text before the first blank or colon.
 */
import type { AppHealthCheck, AppRoute } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { climbsOut, isFilledText, plainPath, setting, wholeNumber } from "./value-rules.ts";
import type { YamlMapping, YamlValue } from "./yaml-document.ts";

/**
 * One to 63 letters, digits or hyphens, without a hyphen at either end: "a" and "a-b" pass, "a-"
 * doesn't.
 */
const DNS_LABEL_RE = /^[A-Za-z0-9](?:[A-Za-z0-9-]{0,61}[A-Za-z0-9])?$/;
/**
 * A prefix shares one DNS label with the start of the preview host, as `<prefix>--<preview host>`.
 * With 32 characters and the two hyphens, 29 of the 63 that DNS allows are left for the host's
 * part.
 */
const LABEL_MAX = 32;
const RESERVED_PREFIXES = ["www", "api", "admin"];

/** Reads an app's `routes`. */
export function parseRoutes(value: YamlValue, path: string): AppRoute[] {
  if (value === null) return [];
  if (!Array.isArray(value)) throw new AppsYamlError(`${path} must be a list of route mappings.`);
  return value.map((route, index): AppRoute => {
    const at = `${path}[${index}]`;
    if (!(route instanceof Map)) throw new AppsYamlError(`${at} must be a mapping with path, prefix, or subdomain.`);
    // With none or several of the keys, `kind` is null and the switch ends in its default, which
    // refuses the item.
    const [kind, target] = onlySetting(route, ["path", "prefix", "subdomain"]);
    switch (kind) {
      case "path":
        return { kind, path: routePath(target, `${at}.path`) };
      case "prefix":
        return { kind, prefix: hostLabel(target, `${at}.prefix`) };
      case "subdomain":
        return { kind, subdomain: hostLabel(target, `${at}.subdomain`) };
      default:
        throw new AppsYamlError(`${at} must include exactly one of path, prefix, or subdomain.`);
    }
  });
}

/** Reads the `health` of the app at the path, which listens on the port. */
export function parseHealth(value: YamlValue, app: string, port: number | null): AppHealthCheck[] {
  if (value === null) return [];
  if (!Array.isArray(value)) throw new AppsYamlError(`${app}.health must be a list of checks (endpoint: or exists:).`);
  return value.map((check, index): AppHealthCheck => {
    const at = `${app}.health[${index}]`;
    if (!(check instanceof Map)) throw new AppsYamlError(`${at} must be a mapping with endpoint or exists.`);
    const [kind, target] = onlySetting(check, ["endpoint", "exists", "tcp"]);
    switch (kind) {
      case "endpoint":
        // The result carries no port, so the check depends on the one that the app declares.
        if (port === null)
          throw new AppsYamlError(`${at}.endpoint requires ${app}.port (the endpoint is probed on the declared port).`);
        return { kind, path: routePath(target, `${at}.endpoint`) };
      case "tcp":
        return { kind, port: tcpPort(target, at, app, port) };
      case "exists":
        return { kind, path: appFile(target, `${at}.exists`) };
      default:
        throw new AppsYamlError(`${at} must include exactly one of endpoint, exists, or tcp.`);
    }
  });
}

/** The one of the keys that the mapping has, and its value; nulls for none or several. A key without a value counts. */
function onlySetting<Key extends string>(mapping: YamlMapping, keys: readonly Key[]): [Key | null, YamlValue] {
  // Two names are enough to tell one match from several: a mapping with both `path` and `prefix`
  // fills `other`, and the answer is two nulls.
  const [key, other] = keys.filter((candidate) => mapping.has(candidate));
  return key === undefined || other !== undefined ? [null, null] : [key, setting(mapping, key)];
}

function routePath(value: YamlValue, path: string): string {
  if (!isFilledText(value)) throw new AppsYamlError(`${path} must be a non-empty string.`);
  const route = value.trim();
  if (!route.startsWith("/")) throw new AppsYamlError(`${path} must start with "/".`);
  // Blanks around the route are trimmed by now, so this refuses inner ones, as in "/a b", and
  // braces, as in "/{id}".
  if (/[\s{}]/.test(route)) throw new AppsYamlError(`${path} contains unsupported characters.`);
  // An empty result stands for the root, so that a route is never an empty string.
  return plainPath(route) || "/";
}

function hostLabel(value: YamlValue, path: string): string {
  if (!isFilledText(value)) throw new AppsYamlError(`${path} must be a non-empty string.`);
  // Lowercase comes before the comparisons below, so "API" is refused as reserved just like "api".
  const label = value.trim().toLowerCase();
  if (!DNS_LABEL_RE.test(label)) throw new AppsYamlError(`${path} must be a valid DNS label.`);
  if (label.length > LABEL_MAX) throw new AppsYamlError(`${path} must be ${LABEL_MAX} characters or fewer.`);
  // The prefix "xn" would be served as `xn--<preview host>`, and `xn--` marks an encoded
  // international name in DNS.
  if (label.startsWith("xn")) throw new AppsYamlError(`${path} must not start with "xn" (reserved for IDN encoding).`);
  if (RESERVED_PREFIXES.includes(label)) throw new AppsYamlError(`${path} "${label}" is reserved.`);
  return label;
}

/**
 * Null as a result means the app's own port, which `true` asks for and which must then be
 * declared. An explicit number works for an app without a port too.
 */
function tcpPort(value: YamlValue, at: string, app: string, declared: number | null): number | null {
  if (value === true) {
    if (declared === null)
      throw new AppsYamlError(
        `${at}.tcp: true requires ${app}.port (the connect probes the declared port) — or give an explicit port number.`,
      );
    return null;
  }
  const port = wholeNumber(value);
  if (port === null || port < 1 || port > 65_535)
    throw new AppsYamlError(`${at}.tcp must be true (probe the declared port) or a port number 1-65535.`);
  return port;
}

function appFile(value: YamlValue, path: string): string {
  if (!isFilledText(value)) throw new AppsYamlError(`${path} must be a non-empty string.`);
  // Trimmed for this look only: " /etc/x" counts as absolute here, while the steps below work on
  // the value as written.
  if (value.trim().startsWith("/")) throw new AppsYamlError(`${path} must be relative to the app's directory.`);
  const file = plainPath(value);
  if (file === "" || file === ".") throw new AppsYamlError(`${path} must name a file.`);
  if (climbsOut(file)) throw new AppsYamlError(`${path} must not contain ".." segments.`);
  // The check is a command of a shell.
  if (/['\s]/.test(file)) throw new AppsYamlError(`${path} contains unsupported characters.`);
  return file;
}
