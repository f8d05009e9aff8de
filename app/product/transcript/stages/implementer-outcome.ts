/*
 * Puts an implementer's result into a short text and a tone. The result is taken from the stage's
 * artifacts and then read from the worst outcome down to merged work, where the verification
 * checks decide the tone.
 */
import type { Tone } from "#kit/tones.ts";
import { parseWorkerReportValue, type WorkerReport } from "#shared/worker-management/worker-report.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import type { StageRun } from "./stage-groups.ts";

/** The record that an implementer leaves at its run. */
export type ImplementerResult = WorkerReport & { alreadyApplied?: boolean; truncated?: boolean };

/**
 * When several results were left, the last one counts.
 */
export const implementerResultOf = ({ stageArtifacts }: Pick<StageRun, "stageArtifacts">): ImplementerResult | null =>
  parseWorkerReportValue(stageArtifacts.findLast(({ kind }) => kind === "implementer.result")?.payload);

/** What became of the share of the task that an implementer had. */
export function implementerOutcome(
  result: ImplementerResult | null,
  stageStatus: string,
): { text: string; tone?: Tone } {
  // Without a record only the stage's status can speak: "done" is told as merged, and a status
  // other than that or "error" is shown as it stands.
  if (!result) {
    if (stageStatus === "error") return { text: "failed", tone: "danger" };
    return { text: stageStatus === "done" ? "changes merged" : stageStatus };
  }
  const { outcome, mergedFiles = [], verification = [], alreadyApplied } = result;
  if (outcome === "apply-failed") return { text: "patch not merged", tone: "danger" };
  if (outcome === "conflict-unresolved") return { text: "merge conflict unresolved", tone: "danger" };
  if (outcome === "nothing-in-scope") return { text: "nothing changed in assigned scope", tone: "attention" };
  if (outcome === "no-changes") return { text: "no changes produced", tone: "attention" };

  // An outcome that none of the lines above names is told as merged work, without a count when no
  // files are listed.
  const merged = mergedFiles.length > 0 ? `${counted(mergedFiles.length, "file")} merged` : "changes merged";
  const base = alreadyApplied ? "changes already present" : merged;
  const failed = verification.filter(({ ok }) => !ok).length;
  // One failed check is enough: of three checks with one failing, the text counts 1 and the tone
  // is attention.
  if (failed > 0) return { text: `${base} · ${counted(failed, "check")} failed`, tone: "attention" };
  // Where no check was run the tone stays unset, so that unverified work does not look like a
  // success.
  return verification.length > 0 ? { text: `${base} · verified`, tone: "success" } : { text: base };
}
