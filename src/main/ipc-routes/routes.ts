import { type OperationName, operationNames } from "#ipc/operations.ts";
import { appRoutes } from "./app-routes.ts";
import { folderRoutes } from "./folder-routes.ts";
import { mcpRoutes } from "./mcp-routes.ts";
import type { Route, Routes } from "./route.ts";
import { secretRoutes } from "./secret-routes.ts";

/** What needs something that only main has: dialogs, the keychain, the windows, the desktop. */
export const mainRoutes = { ...appRoutes, ...folderRoutes, ...mcpRoutes, ...secretRoutes };
type MainOperation = keyof typeof mainRoutes;

/** The route of every window operation. What main does not answer itself, the controller API answers by the same name. */
export const routes = Object.fromEntries(
  operationNames.map((name) => [name, isMainOperation(name) ? mainRoutes[name] : forward(name)]),
) as Routes;

function isMainOperation(name: OperationName): name is MainOperation {
  return Object.hasOwn(mainRoutes, name);
}

function forward(name: Exclude<OperationName, MainOperation>): Route<typeof name> {
  return (request, { controller }) => controller[name](request as never);
}
