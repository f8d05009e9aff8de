/*
 * Takes a person's secret from a run's pending question into storage and the sandbox's shells, and
 * answers the run with a receipt text instead of the value. Opening the form and saving it both
 * begin with the same lookup, which ties run and token to the thread, its project and its declared
 * apps. Saving then goes in a fixed order: refuse managed names, store, refresh the thread's
 * shells, and answer last.
 */
import type { z } from "zod";
import type { SandboxSecret } from "#ipc/sandbox-secret-fields.ts";
import type { SandboxSecretContext, saveRunSandboxSecretInput } from "#ipc/sandbox-secrets.ts";
import type { SandboxEngine } from "#sandbox/sandboxes/engine.ts";
import type { DeclaredSecrets } from "#sandbox/secrets/declared-secrets.ts";
import { SandboxSecretRefused, sandboxSecretReceipt } from "#sandbox/secrets/declared-secrets.ts";
import type { SandboxSecretRequest } from "#shared/events/asks.ts";
import type { BackgroundWork } from "../../base/background-work.ts";
import type { Controller } from "../../facade/controller.ts";
import type { RunCoordinator } from "../coordinator/coordinator.ts";
import type { SecretDeclarations } from "./declared-by-thread.ts";
import { threadDeclaredSecrets } from "./declared-by-thread.ts";

export type RunSecretsOptions = {
  controller: SecretDeclarations & Pick<Controller, "projects" | "runs" | "sandboxSecrets">;
  answer: RunCoordinator["answer"];
  sandboxes: Pick<SandboxEngine, "managedAppEnv" | "refreshProjectShellEnvs" | "refreshShellEnv">;
  background: BackgroundWork;
};

/**
 * The token picks one question among those of the run; it counts only while that question is
 * pending.
 */
type Question = { runId: string; token: string };

/** The way of a secret that a run asks for: from the form to the sandbox, with no more than a receipt for the run. */
export class RunSecrets {
  readonly #options: RunSecretsOptions;

  constructor(options: RunSecretsOptions) {
    this.#options = options;
  }

  /** What the form for the question offers. */
  async context(question: Question): Promise<SandboxSecretContext> {
    const { projects } = this.#options.controller;
    // Refuses before anything is offered if the question was answered or its app is gone. Only
    // repos that declare the app are listed, while the count covers all declared ones: with web in
    // one of two repos, the count is 2 and the list has one entry.
    const { app, declared, projectId } = await this.#asked(question);
    return {
      projectRepoCount: declared.length,
      repos: declared
        .filter(({ apps }) => apps.some(({ name }) => name === app))
        .map(({ repo }) => ({ repoId: repo, displayName: repo === "." ? projects.get(projectId).name : repo })),
      canSaveForProject: true,
    };
  }

  /** Keeps the value that main sealed, and lets the run go on. */
  async save({
    runId,
    token,
    repo,
    scope,
    ciphertext,
  }: z.output<typeof saveRunSandboxSecretInput>): Promise<{ accepted: true; answer: string }> {
    const { answer, background, controller, sandboxes } = this.#options;
    // Looked up anew, since the question may have been answered or the apps file changed after the
    // form was opened.
    const { app, name, declared, projectId, threadId } = await this.#asked({ runId, token });
    const managed = await sandboxes.managedAppEnv(threadId);
    // An app without managed variables has no entry, hence the empty fallback. This check comes
    // before the save, so a refused name leaves nothing stored.
    if (Object.hasOwn(managed[app] ?? {}, name))
      throw new SandboxSecretRefused("This variable is managed by the sandbox service configuration.");
    // Stored before the refresh. If that fails, the value stays stored but the question stays
    // unanswered, so the person can send the form again.
    controller.sandboxSecrets.save({ projectId, threadId, repo, app, name, scope, ciphertext, declared });
    // Shells have it at once, and apps when they start again.
    if ((await sandboxes.refreshShellEnv(threadId)) === "failed")
      throw new SandboxSecretRefused(
        "Could not apply the secret to the sandbox. Your run is still waiting; retry saving.",
      );
    // Other threads' shells are refreshed in the background, so the run's answer does not wait for
    // them.
    if (scope === "project") background.track(sandboxes.refreshProjectShellEnvs(projectId));
    const text = sandboxSecretReceipt({ app, name }, scope);
    // Comes last because it ends the pending question: after it, the same form is refused by the
    // lookup above.
    await answer(runId, { token, decision: "answer", text }, { sandboxSecretSaved: true });
    return { accepted: true, answer: text };
  }

  /**
   * Turns run and token into all that the form and the save need, or throws a refusal that the
   * person can read.
   */
  async #asked({
    runId,
    token,
  }: Question): Promise<SandboxSecretRequest & { declared: DeclaredSecrets[]; projectId: string; threadId: string }> {
    const { controller } = this.#options;
    // A question of another kind has no such field and is refused like one that is gone.
    const request = controller.runs.pendingQuestion(runId, token)?.sandboxSecret;
    if (!request) throw new SandboxSecretRefused("This secret request is no longer pending. Refresh the thread.");
    const { threadId } = controller.runs.get(runId);
    const declared = await threadDeclaredSecrets(controller, threadId);
    // One repo that declares the app is enough.
    if (!declared.some(({ apps }) => apps.some(({ name }) => name === request.app)))
      throw new SandboxSecretRefused("The requested app is no longer configured in this sandbox.");
    return { ...request, declared, projectId: controller.threads.get(threadId).projectId, threadId };
  }
}

/** The texts with which the form answers a run, one for each scope. */
export function secretReceipts(request: SandboxSecretRequest): string[] {
  // The scopes are listed by hand, so a new one needs an entry here to get its receipt.
  const scopes: SandboxSecret["scope"][] = ["thread", "project"];
  return scopes.map((scope) => sandboxSecretReceipt(request, scope));
}
