/*
 * Saves, removes and reads sandbox secrets, and handles the 1Password settings and installation
 * secrets beside them. Saving and removing take the thread's project from the controller, change
 * the store inside `controller.admit`, and then refresh running sandboxes if there is a run side.
 * The other operations go straight to their store.
 */
import { z } from "zod";
import { INSTALLATION_SECRET_NAMES } from "#ipc/host-messages.ts";
import { updateOnePasswordInput } from "#ipc/onepassword.ts";
import { operations as windowOperations } from "#ipc/operations.ts";
import { savedSecretSchema } from "#ipc/sandbox-secret-fields.ts";
import { saveSandboxSecretInput } from "#ipc/sandbox-secrets.ts";
import { uuidSchema } from "#shared/ids.ts";
import { threadDeclaredSecrets } from "../execution/sandboxes/declared-by-thread.ts";
import { refreshSandboxes } from "../execution/sandboxes/refresh-sandboxes.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, storeEntry } from "./entry.ts";

const project = z.strictObject({ projectId: uuidSchema });

/** Secrets arrive sealed by main and leave so: what is read here as a ciphertext goes to main alone. */
export const secretOperations = {
  saveSandboxSecret: entry(saveSandboxSecretInput, (controller, { threadId, app, name, scope, ...secret }, execution) =>
    controller.admit(async () => {
      // The project is looked up from the thread, so a request cannot name a project that does not
      // match it.
      const { projectId } = controller.threads.get(threadId);
      // What the thread declares is read before the save, because `save` needs it to work out the
      // place, which is then part of the answer.
      const declared = await threadDeclaredSecrets(controller, threadId);
      const place = controller.sandboxSecrets.save({ ...secret, projectId, threadId, app, name, scope, declared });
      // Comes after the save so that the refresh can find the new value. It is not awaited, and
      // without a run side the secret is simply stored.
      if (execution) refreshSandboxes(execution, { projectId, scope, threadId });
      return { saved: true, ...place, name, scope };
    }),
  ),
  removeSandboxSecret: entry(
    windowOperations["sandboxSecrets.remove"].request,
    (controller, { threadId, repo = ".", app, name, scope }, execution) =>
      controller.admit(() => {
        const { sandboxSecrets, threads } = controller;
        const { projectId } = threads.get(threadId);
        // The scope decides the key: `thread` keeps the thread id, while `project` puts null
        // there, so the entry shared by the project's threads is the one removed. A request
        // without a repo means ".".
        const key = { projectId, threadId: scope === "thread" ? threadId : null, repo, app, name };
        const removed = sandboxSecrets.store.remove(key);
        // When nothing matched the key, no value has changed and the sandboxes are left alone.
        if (removed && execution) refreshSandboxes(execution, { projectId, scope, threadId });
        return { removed };
      }),
  ),
  getSandboxSecretCiphertexts: storeEntry(
    project.extend({ threadId: uuidSchema.nullable(), secret: savedSecretSchema.optional() }),
    ({ sandboxSecrets }, { projectId, threadId, secret }) =>
      sandboxSecrets.store.ciphertexts(projectId, threadId, secret),
  ),

  onePasswordSettings: storeEntry(project, async ({ onePassword, projects }, { projectId }) => {
    // Awaited before the settings are read, so a project that fails this check gets an error and
    // no settings.
    await projects.assertGrant(projectId);
    return onePassword.settings(projectId);
  }),
  updateOnePasswordSettings: storeEntry(updateOnePasswordInput, async ({ onePassword, projects }, change) => {
    // Has to come first here above all, since the next line changes what is stored.
    await projects.assertGrant(change.projectId);
    return onePassword.update(change);
  }),
  onePasswordVaults: storeEntry(project, async ({ onePassword, projects }, { projectId }) => {
    // The same check guards the listing of vaults.
    await projects.assertGrant(projectId);
    return onePassword.vaults(projectId);
  }),
  getOnePasswordTokenCiphertext: storeEntry(project, ({ onePassword }, { projectId }) =>
    onePassword.ciphertext(projectId),
  ),

  getInstallationSecretCiphertext: storeEntry(
    z.strictObject({ name: z.enum(INSTALLATION_SECRET_NAMES) }),
    ({ installationSecrets }, { name }) => installationSecrets.sealed(name),
  ),
} satisfies OperationEntries;
