export type CommitOfRun = {
  /** The thread's own run: what a stage of it committed counts for it. */
  rootRunId: string;
  message: string;
  filesChanged: number;
  additions: number;
  deletions: number;
};

/** Tells what each run committed, in a sentence that stands for the answer that it did not leave. */
export function commitSummaryTexts(commits: readonly CommitOfRun[]): Map<string, string> {
  const texts = new Map<string, string>();
  for (const [runId, own] of Map.groupBy(commits, ({ rootRunId }) => rootRunId)) {
    const subjects = new Set(own.map(({ message }) => message.split("\n")[0]!.trim()).filter(Boolean));
    const sum = (field: "filesChanged" | "additions" | "deletions") =>
      own.reduce((total, commit) => total + commit[field], 0);
    texts.set(
      runId,
      "(No written summary was produced for this turn, but it committed real work: " +
        `${sum("filesChanged")} file(s), +${sum("additions")}/-${sum("deletions")} — ` +
        `${[...subjects].join("; ") || "changes"}. Treat these changes as intentional prior work.)`,
    );
  }
  return texts;
}
