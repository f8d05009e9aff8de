/*
 * Holds a fixed table of integrations keyed by id, and turns its entries first into full
 * integration types and then into the view for this computer. Whether all are asked for or one by
 * its id, an entry passes through toType, which fills in the defaults. localPreset takes such a
 * type and replaces the command of a local one with an npx command built from a second table under
 * the same id. A local entry therefore needs a row in both tables, or it is shown with a reason
 * why it can't start. Results are new objects, but nested ones such as environment are shared with
 * the table.
 */
import type { LocalMcpType } from "#ipc/mcp.ts";
import type { McpCommand, McpIntegrationType } from "#shared/mcp/integration-type.ts";

/**
 * An entry has to state its name, description and group. The rest may be absent, because toType
 * has a default for it or simply leaves it out. The id is the entry's key, and toType itself sets
 * custom and mcpConnectionType, so an entry can't state them.
 */
type Preset = Pick<McpIntegrationType, "name" | "description" | "groupName"> &
  Partial<Omit<McpIntegrationType, "id" | "custom" | "mcpConnectionType">>;

/** One for each outside service, in the order in which they are offered. Icons are their marks, if nothing else is said. */
const FALLBACK_MCP_INTEGRATION_TYPES: Readonly<Record<string, Preset>> = {
  notion: {
    name: "Notion",
    description: "Connect your Notion workspace to let agents read and write Notion pages, databases, and comments.",
    groupName: "Knowledge",
    mcpServerUrl: "https://mcp.notion.com/mcp",
  },
  jira: {
    name: "Jira",
    description: "Access Jira issues, projects, and comments from tasks and incident workflows.",
    groupName: "Project Ops",
    mcpServerUrl: "https://mcp.atlassian.com/v1/mcp",
  },
  confluence: {
    name: "Confluence",
    description: "Fetch and update docs, spaces, and pages to reduce context drift.",
    groupName: "Knowledge",
    mcpServerUrl: "https://mcp.atlassian.com/v1/mcp",
  },
  linear: {
    name: "Linear",
    description: "Read and create Linear issues for planning-aware code and implementation suggestions.",
    groupName: "Project Ops",
    mcpServerUrl: "https://mcp.linear.app/mcp",
  },
  sentry: {
    name: "Sentry",
    description: "Pull issue context, tags, and stack traces to ground fixes with real production errors.",
    groupName: "Observability",
    mcpServerUrl: "https://mcp.sentry.dev/mcp",
  },
  datadog: {
    name: "Datadog",
    description: "Inspect incident, metric, and service health context while debugging and implementing.",
    groupName: "Observability",
    mcpServerUrl: "https://mcp.datadoghq.com/api/unstable/mcp-server/mcp?toolsets=core,synthetics,software-delivery",
  },
  newrelic: {
    name: "New Relic",
    description: "Access application and infrastructure signals for performance-aware root-cause work.",
    groupName: "Observability",
    mcpServerUrl: "https://mcp.newrelic.com/mcp/",
  },
  bugsnag: {
    name: "Bugsnag",
    description: "Bring in exception and alert context to prioritize and reproduce reported issues.",
    groupName: "Observability",
    mcpServerUrl: "https://bugsnag.mcp.smartbear.com/mcp",
  },
  salesforce: {
    name: "Salesforce",
    description: "Connect account, opportunity, and case context into code-assisted support and planning responses.",
    groupName: "CRM",
    mcpServerUrl: "https://api.salesforce.com/platform/mcp/v1/platform/sobject-all",
  },
  hubspot: {
    name: "HubSpot",
    description: "Add CRM signals and workflows for customer-context-aware implementation.",
    groupName: "CRM",
    mcpServerUrl: "https://mcp.hubspot.com",
  },
  gong: {
    name: "Gong",
    description: "Search calls, read transcripts, and ask about accounts and deals from Gong conversation data.",
    groupName: "CRM",
    icon: "i-ph-phone-call",
    mcpServerUrl: "https://mcp.gong.io/mcp",
    // It registers no client that asks for no scope.
    additionalOAuthScopes: ["mcp:read"],
  },
  intercom: {
    name: "Intercom",
    description: "Reference customer conversations and product questions while generating agent responses.",
    groupName: "Support",
    mcpServerUrl: "https://mcp.intercom.com/mcp",
    // It registers no client whose browser comes back to this computer.
    remoteAuth: "bearer",
  },
  webflow: {
    name: "Webflow",
    description: "Access site structure, CMS content, and design data for web-aware implementation.",
    groupName: "Design",
    mcpServerUrl: "https://mcp.webflow.com/mcp",
  },
  figma: {
    name: "Figma",
    description: "Read Figma files, frames, components, styles, and design context for design-to-code workflows.",
    groupName: "Design",
    mcpCommand: {
      command: ["node", "figma-developer-mcp/dist/bin.js", "--stdio", "--no-telemetry"],
      environment: { FIGMA_API_KEY: "" },
    },
  },
  amplitude: {
    name: "Amplitude",
    description: "Query product analytics, dashboards, experiments, cohorts, and session replays from Amplitude.",
    groupName: "Analytics",
    icon: "i-ph-chart-line-up",
    mcpServerUrl: "https://mcp.amplitude.com/mcp",
  },
  posthog: {
    name: "PostHog",
    description:
      "Query analytics, feature flags, experiments, errors, surveys, session context, and product data from PostHog.",
    groupName: "Analytics",
    mcpServerUrl: "https://mcp.posthog.com/mcp",
  },
  metabase: {
    name: "Metabase",
    description:
      "Search, query, and build questions and dashboards in your Metabase instance with its built-in MCP server.",
    groupName: "Analytics",
    remoteInstancePath: "/api/metabase-mcp",
    requestResourceScopes: true,
    // Queries in SQL, editing and scheduled deliveries are granted only where they are asked for by name.
    additionalOAuthScopes: ["agent:sql:run", "agent:content:write", "agent:delivery:write"],
  },
  churnkey: {
    name: "Churnkey",
    description: "Query cancellation sessions, payment recovery analytics, and GDPR/CCPA data requests from Churnkey.",
    groupName: "Analytics",
    icon: "i-ph-chart-pie-slice",
    mcpCommand: {
      command: ["node", "@churnkey/mcp/dist/index.js"],
      environment: {
        CHURNKEY_APP_ID: "",
        CHURNKEY_API_KEY: "",
      },
    },
  },
};

/** The published programs of the local presets. */
const LOCAL_PRESET_PACKAGES: Readonly<Record<string, { package: string; version: string; program: string }>> = {
  figma: {
    package: "figma-developer-mcp",
    version: "0.13.2",
    program: "figma-developer-mcp",
  },
  churnkey: {
    package: "@churnkey/mcp",
    version: "0.3.0",
    program: "churnkey-mcp",
  },
};

/**
 * The keys of the table are in lower case, so an id with stray blanks or capitals still finds its
 * entry: " FIGMA " becomes "figma".
 */
function normalizeMcpTypeId(typeId: string): string {
  return typeId.trim().toLowerCase();
}

/**
 * Keeps the order in which the table is written. Object.entries guarantees that only while no key
 * looks like a whole number, since such keys would come first.
 */
export function getDefaultMcpIntegrationTypes(): McpIntegrationType[] {
  return Object.entries(FALLBACK_MCP_INTEGRATION_TYPES).map(([id, preset]) => toType(id, preset));
}

export function getFallbackMcpIntegrationType(typeId: string): McpIntegrationType | undefined {
  const id = normalizeMcpTypeId(typeId);
  // Inherited names must not count as entries: indexing with "constructor" would give a function,
  // and toType would make a nameless remote preset of it. The check also makes the assertion after
  // the index true.
  return Object.hasOwn(FALLBACK_MCP_INTEGRATION_TYPES, id)
    ? toType(id, FALLBACK_MCP_INTEGRATION_TYPES[id]!)
    : undefined;
}

/**
 * Having a command is what makes an entry local. A remote one need not have a URL: metabase gives
 * only remoteInstancePath, so its mcpServerUrl stays null.
 */
function toType(id: string, preset: Preset): McpIntegrationType {
  // The order matters. The entry is spread after the defaults so that its own values win, and
  // before custom so that it can't change that. Thus gong ends with the icon i-ph-phone-call,
  // while notion, which names none, keeps i-brand-notion. A key written with the value undefined
  // would wipe out its default.
  return {
    id,
    mcpConnectionType: preset.mcpCommand ? "local" : "remote",
    mcpServerUrl: null,
    mcpCommand: null,
    icon: `i-brand-${id}`,
    enabled: true,
    ...preset,
    custom: false,
  };
}

/** The preset as this computer runs it. */
export function localPreset(type: McpIntegrationType): LocalMcpType {
  const { id, name, mcpCommand } = type;
  // There are three outcomes. A remote type has no command, so this is null and no reason is
  // given. A local type with a row in LOCAL_PRESET_PACKAGES gets its npx command. A local type
  // without one gets undefined, keeps the command of the table and is marked unavailable.
  const started = mcpCommand && publishedCommand(id, mcpCommand);
  // Fields are picked by name, so a new field of the integration type reaches this view only once
  // it is added here. The two remote fields are left out altogether when they aren't set.
  return {
    id,
    name,
    description: type.description,
    mcpConnectionType: type.mcpConnectionType,
    mcpServerUrl: type.mcpServerUrl,
    mcpCommand: started ?? mcpCommand,
    icon: type.icon,
    groupName: type.groupName,
    ...(type.remoteAuth && { remoteAuth: type.remoteAuth }),
    ...(type.remoteInstancePath && { remoteInstancePath: type.remoteInstancePath }),
    custom: false,
    unavailableReason: mcpCommand && !started ? `${name} runs a package this app doesn't know how to start yet.` : null,
  };
}

/** The preset names a script by its place in the package. Here the package is fetched and its program started. */
function publishedCommand(id: string, { command, ...rest }: McpCommand): McpCommand | undefined {
  const published = LOCAL_PRESET_PACKAGES[id];
  if (!published) return undefined;
  const { version, program } = published;
  return {
    command: ["npx", "-y", "--package", `${published.package}@${version}`, program, ...command.slice(2)],
    ...rest,
  };
}
