/** Runs a script as if the page held it. Gives its last value, which may be a promise. */
export function runInPage(script: string): unknown {
  // biome-ignore lint/security/noGlobalEval: the person and their agent may do in the page what its own scripts may.
  return window.eval(script);
}
