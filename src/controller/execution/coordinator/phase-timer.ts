import type { Run } from "../../storage/runs/run.ts";

/** With `TARN_LOCAL_TIMING` set to 1, writes a line to standard error for each phase of making a run ready. */
export function phaseTimer({ id, submittedAt }: Run): (phase: string) => void {
  if (process.env["TARN_LOCAL_TIMING"] !== "1") return () => {};
  const submitted = Date.parse(submittedAt);
  let previous = Date.now();
  return (phase) => {
    const now = Date.now();
    process.stderr.write(`[timing] ${id} ${phase} +${now - previous}ms @${now - submitted}ms\n`);
    previous = now;
  };
}
