import { expect, test } from "vitest";
import { checkMcpConnect, instanceMcpServerUrl, localMcpUrlRule } from "./connect-rules.ts";
import { getFallbackMcpIntegrationType } from "./presets.ts";

const HTTPS = expect.stringContaining("must use HTTPS");
const NO_USER = "URL credentials are not allowed";

test.each([
  ["https://host", true, { url: "https://host/" }],
  ["  HTTPS://Host/x ", true, { url: "https://host/x" }],
  ["host", true, { error: "Remote MCP server URL is invalid." }],
  ["ftp://host/x", false, { error: "Remote MCP server URL must use HTTP or HTTPS." }],
  ["http://host/", false, { url: "http://host/" }],
  ["http://host/", true, { error: HTTPS }],
  ["http://user@host/", false, { error: HTTPS }],
  ["http://127.0.0.2/", true, { error: HTTPS }],
  ["http://localhost.example.com/", true, { error: HTTPS }],
  ["http://localhost:3000/mcp", true, { url: "http://localhost:3000/mcp" }],
  ["http://127.0.0.1/", true, { url: "http://127.0.0.1/" }],
  ["http://[::1]:8080/", true, { url: "http://[::1]:8080/" }],
  ["http://api.localhost/", true, { url: "http://api.localhost/" }],
  ["http://user@localhost/", true, { error: NO_USER }],
  ["https://user:word@host/", false, { error: NO_USER }],
])("lets a credential travel to %j (%j): %j", (text, hasCredential, expected) => {
  expect(localMcpUrlRule(text, { hasCredential })).toEqual(expected);
});

test.each([
  ["host/team/", { url: "https://host/team/api/mcp" }],
  ["https://host/api/mcp/", { url: "https://host/api/mcp" }],
  ["https://host/x?y=1#z", { url: "https://host/x/api/mcp" }],
  ["localhost:3000", { url: "https://localhost:3000/api/mcp" }],
  ["http://host", { error: HTTPS }],
  [" ", { error: "Enter your instance URL." }],
  ["a b", { error: "Instance URL is invalid." }],
])("finds the server of the instance %j", (text, expected) => {
  expect(instanceMcpServerUrl(text, "/api/mcp")).toEqual(expected);
});

const custom = { ...getFallbackMcpIntegrationType("notion")!, custom: true };

test.each([
  ["notion", { hasToken: true }, undefined],
  ["notion", { hasCredential: true }, "Remote MCP connections require a bearer token."],
  [custom, {}, undefined],
  [{ ...custom, mcpServerUrl: "http://host/" }, { hasCredential: true }, HTTPS],
  ["metabase", { hasToken: true }, "Metabase connects through OAuth. Use Authorize instead."],
  ["churnkey", { envNames: ["CHURNKEY_API_KEY", "MORE", "CHURNKEY_APP_ID"] }, undefined],
  ["churnkey", { envNames: [] }, "Missing required environment values: CHURNKEY_APP_ID, CHURNKEY_API_KEY"],
])("asks for what a server needs (%#)", (type, facts, expected) => {
  const integration = typeof type === "string" ? getFallbackMcpIntegrationType(type)! : type;
  const refusal = checkMcpConnect(integration, { hasToken: false, hasCredential: false, envNames: [], ...facts });
  expect(refusal?.message).toEqual(expected);
});
