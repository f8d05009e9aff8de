import { mutations } from "#ipc/controller-operations.ts";
import type { OperationName } from "#ipc/operations.ts";
import { conversionOf, forwardedNames } from "../controller-api/forwarded-operations.ts";

/**
 * The operations that change what is stored. When one fails, the window learns whether it surely changed nothing or may
 * have: only then it can tell the person whether to try again.
 */
export const MUTATIONS: ReadonlySet<OperationName> = new Set<OperationName>([
  ...forwardedNames.filter((name) => mutations.has(conversionOf(name).operation)),
  "app.storage.reclaim",
  "app.storage.removeEarlier",
  "app.backup.export",
  "app.backup.restore",
  "app.previewHttps.trust",
  "app.preferences.patch",
  "notifications.settings.patch",
  "github.settings.patch",
  "projects.choose",
  "projects.reconnect",
  "skills.import",
  "templates.use",
  "mcp.connect",
  "mcp.createCustom",
  "mcp.authorize",
  "mcp.authorizeCustom",
  "aiCredentials.create",
  "sandboxSecrets.save",
  "runs.saveSandboxSecret",
  "projects.onePassword.update",
]);
