import type { ProjectMcpView } from "#ipc/mcp.ts";
import type { LocalProject } from "#ipc/projects.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

export type ProjectMcpService = ReturnType<typeof createProjectMcpService>;
export type ProjectMcp = { project: LocalProject; view: ProjectMcpView };

/** The MCP servers that the opened projects declare in a file of their own. */
export function createProjectMcpService(bridge: WindowBridge) {
  const get = (projectId: string) => callOperation(bridge, "projects.mcp.get", { projectId });
  return {
    get,
    /** Those that declare any. */
    async list(): Promise<ProjectMcp[]> {
      const projects = await callOperation(bridge, "projects.list");
      const read = await Promise.allSettled(
        projects.map(async (project) => ({ project, view: await get(project.id) })),
      );
      // One whose folder can't be read has none. The settings of the projects say what is wrong with it.
      return read
        .flatMap((result) => (result.status === "fulfilled" ? [result.value] : []))
        .filter(({ view }) => view.servers.length > 0 || view.problems.length > 0);
    },
    decide: (projectId: string, digest: string, approved: boolean) =>
      callOperation(bridge, "projects.mcp.decide", { projectId, digest, approved }),
  };
}
