/** Our tools stand in a namespace of their own, so that settings can name them. */
const NAMESPACE = "tarn";
const TOOL_TIMEOUT_S = 4_800;

export type CodexTool = { name: string; description: string; inputSchema: object };

/** Started by Codex as a process, or reached at an address. */
export type CodexMcpServer =
  | { command: string; args?: readonly string[]; env?: Readonly<Record<string, string>> }
  | { url: string; http_headers?: Readonly<Record<string, string>> };

export type CodexThread = {
  model: string;
  /** Codex only writes there; the model does not hear of it. */
  cwd: string;
  systemPrompt: string;
  tools?: readonly CodexTool[];
  mcpServers?: Readonly<Record<string, CodexMcpServer>>;
};

/** What "thread/start" is asked with, and "thread/resume" again: a thread whose model has our tools and no others. */
export function codexThreadStart({ model, cwd, systemPrompt, tools = [], mcpServers = {} }: CodexThread): object {
  return {
    model,
    cwd,
    approvalPolicy: "never",
    sandbox: "read-only",
    // No files and shell of the host.
    environments: [],
    // Codex's own text names tools that our runs don't have.
    baseInstructions: "",
    developerInstructions: systemPrompt,
    dynamicTools: tools.length > 0 ? [namespaceOf(tools)] : [],
    config: {
      // As single keys: a whole table would replace the one that the program's arguments make, and with it switch
      // Codex's own shell on.
      "features.code_mode.direct_only_tool_namespaces": [NAMESPACE],
      "features.code_mode.excluded_tool_namespaces": ["functions", "clock", "message_user"],
      "features.unbounded_connection_retries": false,
      // The turn tells what its model needs of it.
      include_environment_context: false,
      "tools.experimental_request_user_input.enabled": false,
      mcp_servers: Object.fromEntries(Object.entries(mcpServers).map(([name, server]) => [name, mcpServer(server)])),
    },
  };
}

function namespaceOf(tools: readonly CodexTool[]): object {
  const description = "The workspace, the person and everything else that this run can reach.";
  return {
    type: "namespace",
    name: NAMESPACE,
    description,
    tools: tools.map((tool) => ({ type: "function", ...tool })),
  };
}

const mcpServer = (server: CodexMcpServer): object => ({
  ...server,
  // Nobody is asked, and without it every call would be refused.
  default_tools_approval_mode: "approve",
  // The model calls them directly, without a search or a script.
  omit_tools_from: ["code_mode", "deferred"],
  tool_timeout_sec: TOOL_TIMEOUT_S,
});
