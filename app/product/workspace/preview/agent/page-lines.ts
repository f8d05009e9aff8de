import type { RequestBody, ResponseBody, SerializedValue } from "#shared/preview-messages.ts";
import { sensitiveName } from "#shared/sensitive-name.ts";
import type { ConsoleEntry, NetworkEntry, PageError } from "../host/page-log.ts";

// These lines go to the providers of models and stay in the thread: they hold none of the app's secrets.

const REDACTED = "[redacted]";
const BODY_MAX = 1_000;

/** What the page logged, and the errors that nobody caught. */
export function consoleLines(entries: readonly ConsoleEntry[], errors: readonly PageError[]): string[] {
  const lines = [
    ...entries.map(({ level, args, ts }) => ({ ts, text: `${level}: ${args.map(textOf).join(" ")}` })),
    ...errors.map(({ message, source, timestamp }) => ({
      ts: timestamp,
      text: `uncaught: ${message}${source && ` (${source})`}`,
    })),
  ];
  return lines.sort((a, b) => a.ts - b.ts).map(({ text }) => text);
}

/** A request and what came of it; `detailed` with its headers and the beginning of its bodies. */
export function networkEntryLine(entry: NetworkEntry, detailed: boolean): string {
  const { method, url, status, error, durationMs } = entry;
  const head = `${method} ${redactedAddress(url)} → ${error ?? status ?? "pending"}`;
  if (!detailed) return head;
  const details = [
    ["request headers", headersText(entry.requestHeaders)],
    ["request body", bodyText(entry.requestBody)],
    ["response headers", headersText(entry.responseHeaders)],
    ["response body", bodyText(entry.responseBody)],
  ];
  const duration = durationMs === null ? "" : ` (${Math.round(durationMs)}ms)`;
  return [head + duration, ...details.filter(([, text]) => text).map(([name, text]) => `  ${name}: ${text}`)].join(
    "\n",
  );
}

export const hasFailed = ({ error, ok }: NetworkEntry): boolean => error !== null || ok === false;

function textOf(value: SerializedValue): string {
  if (value.kind === "error") return `${value.name}: ${value.message}`;
  if (value.kind === "element") return `<${value.tag}${value.id && ` id="${value.id}"`}>`;
  return value.kind === "json" ? redactedJson(value.value) : value.value;
}

const headersText = (headers: Readonly<Record<string, string>>) =>
  Object.entries(headers)
    .map(([name, value]) => `${name}: ${/cookie/i.test(name) || sensitiveName(name) ? REDACTED : value}`)
    .join(", ");

function bodyText(body: RequestBody | ResponseBody | null): string {
  if (body === null) return "";
  if (body.kind === "binary") return "(binary)";
  if (body.kind === "formdata") {
    const fields = body.entries.map(([name, value]) => `${name}=${sensitiveName(name) ? REDACTED : value}`);
    return fields.join("&").slice(0, BODY_MAX);
  }
  const isForm = /^[^\s={}[\]"<>]+=[^\s]*$/.test(body.text);
  return (isForm ? redactedQuery(body.text) : redactedJson(body.text)).slice(0, BODY_MAX);
}

function redactedAddress(url: string): string {
  const [, path = "", query = ""] = /^([^?#]*)(.*)$/s.exec(url) ?? [];
  return path.replace(/^(\w+:\/\/)[^/@]*@/, "$1") + redactedQuery(query);
}

const redactedQuery = (query: string): string =>
  query.replace(/([^?&#=]+)=([^&#]*)/g, (pair, name: string) => (sensitiveName(name) ? `${name}=${REDACTED}` : pair));

function redactedJson(text: string): string {
  try {
    const redact = (name: string, value: unknown) => (sensitiveName(name) ? REDACTED : value);
    return JSON.stringify(JSON.parse(text, redact));
  } catch {
    // A text that was cut. Whatever begins behind such a name may be secret to its end.
    const members = Array.from(text.matchAll(/"((?:[^"\\]|\\.)*)"\s*:/g));
    const secret = members.find(([, name = ""]) => sensitiveName(name));
    return secret ? `${text.slice(0, secret.index + secret[0].length)} ${REDACTED}…` : text;
  }
}
