import type { TemplateVariables } from "./env-templates.ts";

const DEFAULT_PORTS: Record<string, string> = {
  "amqp:": "5672",
  "http:": "80",
  "https:": "443",
  "mongodb:": "27017",
  "mysql:": "3306",
  "postgres:": "5432",
  "postgresql:": "5432",
  "redis:": "6379",
};

/** What a name becomes in the name of a variable: "my-app" gives "MY_APP". */
export function slugEnvKeySegment(name: string): string {
  return name
    .replace(/[^A-Za-z0-9]+/g, "_")
    .replace(/^_|_$/g, "")
    .toUpperCase();
}

/** The port of each app that has one, under the name that templates know it by. */
export function buildAppPortContext(apps: readonly { name: string; port: number | null }[]): Record<string, string> {
  return Object.fromEntries(
    apps.flatMap(({ name, port }) => {
      const slug = slugEnvKeySegment(name);
      return port === null || slug === "" ? [] : [[`${slug}_PORT`, String(port)]];
    }),
  );
}

/** The variables, and what templates may derive from them. */
export function expandTemplateEnvContext(variables: TemplateVariables): Record<string, string> {
  const expanded: Record<string, string> = { ...connectionParts(variables), ...variables };
  if (expanded["TARN_DOMAIN"] !== undefined) expanded["DOMAIN"] ??= expanded["TARN_DOMAIN"];
  for (const part of ["URL", "HOST", "PORT", "USER", "PASSWORD", "NAME"]) {
    const value = expanded[`DATABASE_${part}`];
    if (value !== undefined) expanded[`DB_${part}`] ??= value;
  }
  return expanded;
}

/** What the addresses among the variables consist of, but for what a variable says already. */
function connectionParts(variables: TemplateVariables): Record<string, string> {
  const parts: Record<string, string> = {};
  for (const [name, value] of Object.entries(variables)) {
    const prefix = name.replace(/_URL$/, "");
    const url = value.includes("://") ? URL.parse(value.trim()) : null;
    if (!url || prefix === "") continue;
    const found = {
      HOST: url.hostname,
      PORT: url.port || DEFAULT_PORTS[url.protocol],
      USER: decoded(url.username),
      PASSWORD: decoded(url.password),
      NAME: decoded(url.pathname.replace(/^\/+/, "").split("/", 1)[0]!),
    };
    for (const [part, text] of Object.entries(found))
      if (text && !variables[`${prefix}_${part}`]) parts[`${prefix}_${part}`] = text;
  }
  return parts;
}

/** A password may hold a "%" that encodes nothing. */
function decoded(text: string): string {
  return text.replace(/(?:%[0-9a-f]{2})+/gi, (encoded) => {
    try {
      return decodeURIComponent(encoded);
    } catch {
      return encoded;
    }
  });
}
