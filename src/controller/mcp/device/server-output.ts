import { stripVTControlCharacters } from "node:util";
import { MCP_OUTPUT_MAX } from "#ipc/mcp.ts";
import { REDACTED_KEY, redactKeyEcho } from "#lib/ai-models/redact-key.ts";

const KEPT = 20_000;
const LINES = 12;

/** The end of what a server on this computer wrote for its developers. */
export class ServerOutput {
  #text = "";
  #secrets: readonly string[] = [];

  add(text: string, secrets: readonly string[]): void {
    this.#text = (this.#text + text).slice(-KEPT);
    this.#secrets = secrets;
  }

  /** Without the secrets that the server was given. */
  lastLines(): string {
    const secrets = this.#secrets.filter((secret) => secret !== "");
    const cleared = secrets.reduce(
      (rest, secret) => redactKeyEcho(rest.replaceAll(secret, REDACTED_KEY), secret),
      stripVTControlCharacters(this.#text).replaceAll("\r", ""),
    );
    return cleared.trim().split("\n").slice(-LINES).join("\n").slice(-MCP_OUTPUT_MAX);
  }
}
