import { Refusal } from "../refusal.ts";

/** An outside MCP server can't be added, connected or used. The sentence tells the person why. */
export class McpRefused extends Refusal {}

/** What is given does not fit the kind of server, or that kind can't be connected at all. */
export class McpIntegrationError extends McpRefused {
  readonly code: "invalid_input" | "misconfigured";

  constructor(message: string, code: "invalid_input" | "misconfigured" = "invalid_input") {
    super(message);
    this.code = code;
  }
}
