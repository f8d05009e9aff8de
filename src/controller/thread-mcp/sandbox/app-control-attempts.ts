/** Which runs have started which apps, each with the state that the app's source had. Trying the same again is no help. */
export class AppControlAttempts {
  readonly #byRun = new Map<string, Set<string>>();

  /** False when the run has done that before. */
  claim(runId: string, app: string, revision: string): boolean {
    const tried = this.#byRun.get(runId) ?? new Set();
    const attempt = `${app} ${revision}`;
    if (tried.has(attempt)) return false;
    this.#byRun.set(runId, tried.add(attempt));
    return true;
  }

  /** Forgets a run that has ended. */
  release(runId: string): void {
    this.#byRun.delete(runId);
  }
}
