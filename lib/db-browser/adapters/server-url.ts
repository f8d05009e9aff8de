import { DbQueryError } from "../query-error.ts";

export interface ServerUrl {
  /** In small letters and without a colon: "mysql". */
  scheme: string;
  /** Without the brackets of an IPv6 address. */
  host: string;
  port: number;
  user: string;
  password: string;
  /** What follows the first slash, as it was written. */
  path: string;
}

const PORT_RE = /^([^/]*\/\/[^/?#]*):(\d+)(?=[/?#]|$)/;

/** Reads the address under which an engine's server is reached. The refusals name the engine, never the URL: it may hold a password. */
export function parseServerUrl(engine: string, url: string, defaultPort: number): ServerUrl {
  // URL itself gives no reason for a port that it refuses.
  const port = PORT_RE.exec(url)?.[2];
  const parsed = URL.parse(url.replace(PORT_RE, "$1"));
  if (!parsed) throw new DbQueryError(`That ${engine} connection URL could not be parsed.`);
  const host = parsed.hostname.replace(/^\[|\]$/g, "");
  if (host === "") throw new DbQueryError(`That ${engine} connection URL names no host.`);
  const number = port === undefined ? defaultPort : Number(port);
  if (number < 1 || number > 65_535) throw new DbQueryError(`That ${engine} connection URL has an unusable port.`);
  return {
    scheme: parsed.protocol.slice(0, -1).toLowerCase(),
    host,
    port: number,
    user: decodeComponent(parsed.username),
    password: decodeComponent(parsed.password),
    path: parsed.pathname.slice(1),
  };
}

/** A component with a percent sign that begins no escape is meant as it stands. */
export function decodeComponent(component: string): string {
  try {
    return decodeURIComponent(component);
  } catch {
    return component;
  }
}
