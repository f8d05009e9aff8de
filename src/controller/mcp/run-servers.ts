/*
 * Puts the person's own servers and those of a thread's project behind one interface, so that a
 * run is offered servers, lists their tools and calls them without knowing which side declared
 * them. The key's prefix alone picks the side for a listing or a call. The thread is turned into
 * its project only when the project's side is asked.
 */
import type { Log } from "#lib/log.ts";
import type { CachedTool } from "#lib/mcp/clients/cached-tool.ts";
import type { McpToolResult } from "#lib/mcp/clients/server-client.ts";
import type { CallingRun } from "#lib/mcp/clients/server-tools.ts";
import type { RelayedServer } from "#lib/mcp/relay-config.ts";
import type { LocalMcp } from "./device/local-mcp.ts";
import { PROJECT_SERVER_KEY } from "./project/mcp-file.ts";
import type { ProjectMcp } from "./project/project-mcp.ts";

type RunServersOptions = {
  device: LocalMcp;
  project: ProjectMcp;
  projectOf(threadId: string): string;
  log: Log;
};

/** The outside servers that a thread's runs can use: the person's own, then those of its project that they approved. */
export class RunServers {
  readonly #options: RunServersOptions;

  constructor(options: RunServersOptions) {
    this.#options = options;
  }

  async offered(threadId: string): Promise<RelayedServer[]> {
    return [...this.#options.device.runServers(), ...(await this.#ofProject(threadId))];
  }

  async list(threadId: string, server: string): Promise<readonly CachedTool[]> {
    const { device, project, projectOf } = this.#options;
    return isOfProject(server) ? project.relayList(projectOf(threadId), server) : device.relayList(server);
  }

  /** Null for what runs may not use. */
  async call(
    threadId: string,
    call: { server: string; tool: string; arguments: Record<string, unknown> },
    run: CallingRun,
  ): Promise<McpToolResult | null> {
    const { device, project, projectOf } = this.#options;
    const { server, tool, arguments: args } = call;
    return isOfProject(server)
      ? project.relayCall(projectOf(threadId), server, { tool, args, run })
      : device.relayCall(server, { tool, args, run });
  }

  /**
   * A project whose folder or file can't be read must not cost the run the person's own servers,
   * so a failure counts as no project servers.
   */
  async #ofProject(threadId: string): Promise<RelayedServer[]> {
    const { log, project, projectOf } = this.#options;
    try {
      // Without the await, a rejection would slip past this catch and fail the whole offer.
      return await project.runServers(projectOf(threadId));
    } catch (error) {
      log("Could not read the project's .mcp.json servers for a run; it starts without them.", error);
      return [];
    }
  }
}

/**
 * A key of the person's own servers must not begin with this prefix, or its calls would go to the
 * project.
 */
const isOfProject = (server: string) => server.startsWith(PROJECT_SERVER_KEY);
