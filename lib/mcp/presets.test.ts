/*
 * Checks that presets and servers the person added both come out in the shape that
 * localMcpTypeSchema accepts, and how ids are looked up and made. Presets go from the lookup
 * functions through localPreset. Custom servers are put together with the helpers of
 * custom-types.ts and go through customView.
 */
import { expect, test } from "vitest";
import { localMcpTypeSchema } from "#ipc/mcp.ts";
import { customMcpCommand, customMcpDescription, customMcpTypeId, customView } from "./custom-types.ts";
import { getDefaultMcpIntegrationTypes, getFallbackMcpIntegrationType, localPreset } from "./presets.ts";

test("shows every preset as the window takes it", () => {
  const shown = getDefaultMcpIntegrationTypes().map(localPreset);
  // Parsing has to give back an equal object, so a field that the schema drops or alters fails
  // here too, not just one that it rejects.
  expect(shown.map((type) => localMcpTypeSchema.parse(type))).toEqual(shown);
  expect(shown).toHaveLength(18);
});

test("starts the published program of a local preset, and offers none that has none", () => {
  const figma = getFallbackMcpIntegrationType(" FIGMA ")!;
  expect(localPreset(figma)).toMatchObject({
    mcpCommand: {
      command: [
        "npx",
        "-y",
        "--package",
        "figma-developer-mcp@0.13.2",
        "figma-developer-mcp",
        "--stdio",
        "--no-telemetry",
      ],
      environment: { FIGMA_API_KEY: "" },
    },
    unavailableReason: null,
  });
  // The id alone decides whether a package is known: under another id the command stays as the
  // table has it, and a reason is given.
  expect(localPreset({ ...figma, id: "unpublished" })).toMatchObject({
    mcpCommand: figma.mcpCommand,
    unavailableReason: "Figma runs a package this app doesn't know how to start yet.",
  });
});

test("knows no preset by the id of something else", () => {
  // A plain index into the table would find the function that every object inherits under this
  // name.
  expect(getFallbackMcpIntegrationType("constructor")).toBeUndefined();
});

test.each([
  [" My Server!! ", /^custom-my-server-[0-9a-f]{8}$/],
  ["!?", /^custom-server-[0-9a-f]{8}$/],
  ["a".repeat(50), /^custom-a{32}-[0-9a-f]{8}$/],
])("names a server called %j", (name, id) => {
  expect(customMcpTypeId(name)).toMatch(id);
  // The same name gives a new id each time, so two servers may share a name.
  expect(customMcpTypeId(name)).not.toBe(customMcpTypeId(name));
});

test("shows a server that the person added", () => {
  const type = {
    id: customMcpTypeId("Acme"),
    name: "Acme",
    description: customMcpDescription("Acme", "  "),
    mcpConnectionType: "local" as const,
    mcpServerUrl: null,
    mcpCommand: customMcpCommand(["acme", "serve"], ["TOKEN"]),
    createdAt: new Date().toISOString(),
  };
  expect(localMcpTypeSchema.parse(customView(type))).toMatchObject({
    description: "Custom MCP server for Acme.",
    mcpCommand: { command: ["acme", "serve"], environment: { TOKEN: "" } },
    custom: true,
  });
});
