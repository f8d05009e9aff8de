/** What a variable for a secret may be called, whoever sets it. */
export const SECRET_NAME = /^[A-Z_][A-Z0-9_]{0,127}$/;

export const EXPOSED_TO_BROWSERS = [
  "VITE_",
  "NEXT_PUBLIC_",
  "NUXT_PUBLIC_",
  "PUBLIC_",
  "REACT_APP_",
  "EXPO_PUBLIC_",
  "GATSBY_",
  "STORYBOOK_",
];
export const SET_BY_SANDBOX = new Set(["PORT", "HOST", "PATH", "HOME", "DOMAIN"]);

export type SecretNameVerdict =
  { ok: true } | { ok: false; reason: "invalid" | "browser" | "reserved"; message: string };

/** Whether an app of a sandbox may receive a secret under this name. */
export function validateSecretName(name: string): SecretNameVerdict {
  if (!SECRET_NAME.test(name)) {
    return {
      ok: false,
      reason: "invalid",
      message: `"${name}" is not a valid secret name. Use uppercase letters, digits and underscores, starting with a letter or underscore.`,
    };
  }
  const prefix = EXPOSED_TO_BROWSERS.find((exposed) => name.startsWith(exposed));
  if (prefix) {
    return {
      ok: false,
      reason: "browser",
      message: `${name} starts with ${prefix}, which is exposed to the browser. Secrets must be server-side variables.`,
    };
  }
  if (SET_BY_SANDBOX.has(name) || name.startsWith("TARN_")) {
    return { ok: false, reason: "reserved", message: `${name} is set by the sandbox and can't be a secret.` };
  }
  return { ok: true };
}
