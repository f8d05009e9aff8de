/** An agent's call of an outside server's tool, for which somebody waits. */
export function relayedCall(tool: string, { runId = "run", signal = new AbortController().signal } = {}) {
  return { tool, args: {}, run: { runId, signal } };
}
