/*
 * Checks what may be asked about MCP servers: connecting one, adding one's own and stopping a
 * sign-in. Rows on either side of a limit fix where it lies, and some expect the exact message
 * that a refinement gives.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { mcp } from "./mcp.ts";

/**
 * For rows where only acceptance counts: any parsed object will do, but an error message, being a
 * string, will not.
 */
const accepted = expect.any(Object);

/**
 * The index keeps the names distinct, so that entries(101) really has 101 keys and goes one over
 * the limit of 100 variables.
 */
function entries(number: number): Record<string, string> {
  return Object.fromEntries(Array.from({ length: number }, (_, index) => [`NAME_${index}`, "value"]));
}

test.each([
  ["100 variables", { environment: entries(100) }, accepted],
  ["101 variables", { environment: entries(101) }, "Too many environment variables."],
  ["a variable that begins with a digit", { environment: { "1ST": "value" } }, refused],
  ["50 headers", { headers: entries(50) }, accepted],
  ["51 headers", { headers: entries(51) }, "Too many headers."],
  ["a header of HTTP's other marks", { headers: { "X-!#$%&'*+.^_`|~": "value" } }, accepted],
  ["a header with a blank", { headers: { "X Key": "value" } }, refused],
  ["a secret of 20,001 characters", { accessToken: "x".repeat(20_001) }, refused],
  ["a type in capitals", { typeId: "Notion" }, refused],
  ["a type that begins with a dash", { typeId: "-notion" }, refused],
])("a connection with %s", (_case, change, expected) => {
  expect(received(mcp["mcp.connect"], { typeId: "notion", ...change })).toEqual(expected);
});

const local = { kind: "local", name: "Files" };
const remote = { kind: "remote", name: "Tracker", mcpServerUrl: "https://example.com/mcp" };

// The kind selects the schema, and the one for local servers has no headers field, so even empty
// headers are refused there.
test.each([
  ["a command", { ...local, command: [" npx ", "files"] }, { ...local, command: ["npx", "files"] }],
  ["no command", { ...local, command: [] }, refused],
  ["a blank in its command", { ...local, command: ["npx", " "] }, refused],
  ["headers for a command", { ...local, command: ["npx"], headers: {} }, refused],
  ["an address", { ...remote, name: " Tracker " }, remote],
  ["a blank name", { ...remote, name: " " }, refused],
  ["51 headers", { ...remote, headers: entries(51) }, "Too many headers."],
])("a server of one's own with %s", (_case, request, expected) => {
  expect(received(mcp["mcp.createCustom"], request)).toEqual(expected);
});

// Each request must fit one of two strict shapes; naming a type and custom together fits neither.
test.each([
  [{ typeId: "notion" }, accepted],
  [{ custom: true }, accepted],
  [{ custom: false }, refused],
  [{ typeId: "notion", custom: true }, refused],
])("the sign-in of %j is stopped", (request, expected) => {
  expect(received(mcp["mcp.cancelAuthorize"], request)).toEqual(expected);
});
