/*
 * Takes secrets that a person typed, seals them and gives the controller the ciphertext with the
 * remaining fields. Each handler takes the clear text out of the request by name, so that
 * spreading the rest cannot carry it along. Values for sandboxes are checked before they are
 * sealed.
 */
import { secretValueProblem } from "#ipc/sandbox-secrets.ts";
import { RejectedRequest } from "./rejected-request.ts";
import type { Routes } from "./route.ts";

/** Secrets that the person enters. Main seals them before anything else happens, and passes on only what is sealed. */
export const secretRoutes = {
  "aiCredentials.variables": (_request, { apiKeyVariables }) => (apiKeyVariables ? [...apiKeyVariables] : null),
  "aiCredentials.create": async ({ value, baseUrl, ...credential }, { controller, secrets }) =>
    controller.createApiCredential({
      ...credential,
      ...(baseUrl && { baseUrl }),
      ciphertext: await secrets.sealApiCredential(value),
    }),
  "sandboxSecrets.save": async ({ value, ...secret }, { controller, secrets }) => {
    // A value with a problem is refused before it is sealed or the controller is called, which
    // keeps the promise that a rejection changed nothing.
    const problem = secretValueProblem(value);
    if (problem) throw new RejectedRequest(`${secret.name}: ${problem}`);
    return controller.saveSandboxSecret({ ...secret, ciphertext: await secrets.sealSandboxSecret(value) });
  },
  "runs.saveSandboxSecret": async ({ value, ...answer }, { controller, secrets }) => {
    const problem = secretValueProblem(value);
    if (problem) throw new RejectedRequest(problem);
    return controller.saveRunSandboxSecret({ ...answer, ciphertext: await secrets.sealSandboxSecret(value) });
  },
  "projects.onePassword.update": async ({ serviceAccountToken, ...settings }, { controller, secrets }) => {
    // Three cases: undefined sends no `ciphertext` key at all, null or a blank token sends
    // `ciphertext: null`, and " abc " is sealed as "abc". The key's absence and its null must stay
    // distinct.
    if (serviceAccountToken === undefined) return controller.updateOnePasswordSettings(settings);
    const token = serviceAccountToken?.trim();
    return controller.updateOnePasswordSettings({
      ...settings,
      ciphertext: token ? await secrets.sealOnePasswordToken(token) : null,
    });
  },
} satisfies Partial<Routes>;
