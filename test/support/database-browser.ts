import type { DockerOptions } from "#sandbox/adapters/docker/runner.ts";
import { dockerCommand } from "#sandbox/adapters/docker/runner.ts";
import type { DbBrowserMethod, DbBrowserReply } from "#shared/db-browser/contract.ts";
import { dbBrowserOperations } from "#shared/db-browser/contract.ts";
import { databaseShell } from "../../src/controller/database/database-shell.ts";
import { LocalDatabaseBrowser } from "../../src/controller/database/local-database-browser.ts";

const service = { source: "service", name: "db" };

/**
 * Asks the database browser of a sandbox whose apps reach the service "db" by this variable, and whose workspace is the
 * folder. The clients run on this machine, in place of a container. Each reply is what a window would get.
 */
export function databaseBrowserOf({
  folder = "/workspace",
  url = "",
  variable = "DATABASE_URL",
  // A login on this machine may start more than one in a container.
  home = "/nonexistent",
}) {
  const bash = dockerCommand("bash", { ...process.env, HOME: home });
  const run = (_container: readonly string[], { input, ...options }: DockerOptions = {}) =>
    bash(["-s"], { ...options, input: String(input).replaceAll("/workspace", folder) });
  const shell = databaseShell(run, { endpoint: "", container: "" });
  const browser = new LocalDatabaseBrowser(async () => ({
    services: [{ name: service.name, environment: {}, connectionEnv: { [variable]: url } }],
    live: async () => new Map([[service.name, "ready"]]),
    shell,
    checkFile: async () => {},
  }));
  return async <Method extends DbBrowserMethod>(
    method: Method,
    request: object = {},
  ): Promise<DbBrowserReply<Method>> => {
    const { reply, request: schema } = dbBrowserOperations[method];
    const asked = schema.parse({ threadId: "thread", connection: service, ...request });
    return reply.parse(await browser.request(method, asked as never)) as DbBrowserReply<Method>;
  };
}
