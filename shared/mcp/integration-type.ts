/** How a local server is started. */
export type McpCommand = {
  /** The program, then its arguments. */
  command: string[];
  /** The variables that it needs, each with an empty value: the secret ones are in the credential. */
  environment?: Record<string, string> | undefined;
};

type McpServer = {
  id: string;
  name: string;
  description: string;
  /** A remote server speaks over HTTP; a local one is a program on this computer. */
  mcpConnectionType: "remote" | "local";
  mcpServerUrl: string | null;
  mcpCommand: McpCommand | null;
};

/** An outside MCP server that can be connected: the address or the command, never its credentials. */
export type McpIntegrationType = McpServer & {
  /** Names the picture on its card. */
  icon: string;
  groupName: string;
  /** Only an enabled one is offered. */
  enabled: boolean;
  custom: boolean;
  /** Connected with an access token where this says `bearer`, else by signing in. */
  remoteAuth?: "oauth" | "bearer";
  /** The server's path on the person's own instance of the service, which has no common address. */
  remoteInstancePath?: string;
  /** Signing in asks for the scopes that the server advertises. */
  requestResourceScopes?: boolean;
  /** Scopes that signing in always asks for. */
  additionalOAuthScopes?: readonly string[];
};

/** A server that the person added. */
export type CustomMcpType = McpServer & { createdAt: string };
