/** Which runs have started which apps, each with the state that the app's source had. Trying in vain again is no help. */
export class AppControlAttempts {
  /** Whether each attempt failed, by run. */
  readonly #byRun = new Map<string, Map<string, boolean>>();

  /** False when the run has failed at it before, or the app runs by it. */
  claim(runId: string, app: string, revision: string, isUp: boolean): boolean {
    const tried = this.#byRun.get(runId) ?? new Map<string, boolean>();
    const hasFailed = tried.get(attemptOf(app, revision));
    if (hasFailed ?? false) return false;
    if (hasFailed === false && isUp) return false;
    this.#byRun.set(runId, tried.set(attemptOf(app, revision), true));
    return true;
  }

  /** The app came up, or did not get so far: it may be started again once it does not run any more. */
  hasNotFailed(runId: string, app: string, revision: string): void {
    this.#byRun.get(runId)?.set(attemptOf(app, revision), false);
  }

  /** Forgets a run that has ended. */
  release(runId: string): void {
    this.#byRun.delete(runId);
  }
}

function attemptOf(app: string, revision: string): string {
  return `${app} ${revision}`;
}
