/*
 * Maps the tool requests of runs onto the environment config and the store of sandbox secrets.
 * Reading needs no active run, while each change first asserts one. Saving and promoting a config
 * are handed to `changes` together with a function that asks `consent` on behalf of the calling
 * run. Promoting a secret is carried out here, in a fixed order: confirmation, existence, consent,
 * move, and then word to `changed`.
 */
import type { SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import {
  environmentConfigDiscardBody,
  environmentConfigPromoteBody,
  environmentConfigSaveBody,
  sandboxSecretPromoteBody,
} from "#lib/mcp/tools/environment.ts";
import { isSameSecret, type SandboxSecretStore } from "../../secrets/sandbox-secret-store.ts";
import type { Consent } from "../consent.ts";
import type { Caller } from "../host/callers.ts";
import { assertRunning } from "../host/callers.ts";
import { HttpError, parseBody, withRefusals } from "../host/http-error.ts";
import type { Route } from "../host/routes.ts";
import { toolRoute } from "../host/routes.ts";
import type { EnvironmentChanges } from "./environment-changes.ts";
import type { EnvironmentConfig } from "./environment-config.ts";
import { repositoryNamed } from "./environment-config.ts";

type EnvironmentRoutesOptions = {
  environments: EnvironmentConfig;
  changes: EnvironmentChanges;
  secrets: SandboxSecretStore;
  consent: Consent;
  /**
   * Called here only once a secret has been moved; the config routes leave it alone.
   */
  changed(threadId: string): void;
};

/** How runs read and change what their thread's sandbox consists of. */
export function environmentRoutes({
  environments,
  changes,
  consent,
  secrets,
  changed,
}: EnvironmentRoutesOptions): Route[] {
  // Runs before the body is parsed, so a run that has ended is refused whatever it sent.
  const assertMayChange = (caller: Caller) =>
    assertRunning(caller, "Only an active run may change its thread’s environment config.");
  return [
    toolRoute("GET /api/thread-mcp/environment-config", ({ threadId }, _, { query }) =>
      withRefusals(() => environments.get(threadId, query.get("repo") ?? "")),
    ),
    toolRoute("POST /api/thread-mcp/environment-config-save", (caller, body) => {
      assertMayChange(caller);
      // The body is parsed inside the wrapper, so that errors of parsing and of saving take the
      // same way out.
      return withRefusals(() =>
        changes.save(caller.threadId, parseBody(environmentConfigSaveBody, body), (wish) =>
          consent.missing(caller.run, wish),
        ),
      );
    }),
    toolRoute("POST /api/thread-mcp/environment-config-promote", (caller, body) => {
      assertMayChange(caller);
      return withRefusals(() =>
        changes.promote(caller.threadId, parseBody(environmentConfigPromoteBody, body), (wish) =>
          consent.missing(caller.run, wish),
        ),
      );
    }),
    toolRoute("POST /api/thread-mcp/environment-config-discard", (caller, body) => {
      assertMayChange(caller);
      // No consent function is handed over, as taking back a thread's own config asks nobody.
      return withRefusals(() => changes.discard(caller.threadId, parseBody(environmentConfigDiscardBody, body)));
    }),
    toolRoute("POST /api/thread-mcp/sandbox-secret-promote", async (caller, body) => {
      assertRunning(caller, "Only an active run may move a secret to the project.");
      // A left out app becomes null and means the secret of the whole repository, which is a
      // different entry from one of the same name under an app.
      const { repo, app = null, name, confirmed } = parseBody(sandboxSecretPromoteBody, body);
      if (!confirmed)
        throw new HttpError(
          400,
          "moving a secret to the project needs the user's explicit OK — call again with confirmed: true, and the window asks them for it",
        );
      const { threadId } = caller;
      const project = await environments.project(threadId);
      const { dir, label } = repositoryNamed(project, repo);
      // A repository without a folder name is filed under ".". The move below reuses
      // `secret.repo`, so the entry that was checked is the one that moves.
      const secret: SavedSecret = { scope: "thread", repo: dir ?? ".", app, name };
      // Nobody is asked about a value that is not there.
      if (!secrets.saved(project.id, threadId).some((saved) => isSameSecret(saved, secret)))
        throw new HttpError(404, "This thread has no value for that secret.");
      // Gives nothing once the person has said yes. Otherwise it gives an object with what to tell
      // the agent, such as the question to ask or a note about their no.
      const missing = consent.missing(caller.run, {
        prompt: `The agent asks to share this thread’s secret ${name} with the whole project. Should every new thread get it?`,
        yes: "Give it to every new thread",
        no: "Keep it in this thread",
        changes: `${app ? `The app ${app}` : "Every app"} of ${label} gets the value in all new threads of this project.`,
      });
      // Waiting for the person, or their no, is not an error: the call is `ok` but `promoted`
      // stays false, and the agent may repeat it after the answer.
      if (missing) return { ok: true, promoted: false, repo: label, app, name, ...missing };
      // The thread's own entry goes away with this, so the same call made again ends in the 404
      // above.
      secrets.promote({ projectId: project.id, threadId, repo: secret.repo, app, name });
      // Comes after the move, so that whoever is told finds the secret in its new place.
      changed(threadId);
      return {
        ok: true,
        promoted: true,
        repo: label,
        app,
        name,
        note: "Moved to the project: every new thread receives this value, and this thread keeps using it. If the name is only declared in this thread's config override, the project lists it as missing until that config is promoted. Tell the user it now reaches every new thread.",
      };
    }),
  ];
}
