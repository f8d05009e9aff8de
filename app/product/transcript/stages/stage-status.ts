import type { Tone } from "#kit/tones.ts";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { parseGoalVerdict, parseGoalVerification } from "#shared/goals/verdict.ts";
import { isAtWork } from "#shared/product/run-status.ts";
import { parseFindings, parseReviewerStatus } from "#shared/review/findings.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import { runningLine } from "../activity/running-line.ts";
import { implementerOutcome, implementerResultOf } from "./implementer-outcome.ts";
import type { StageItem, StageRun } from "./stage-groups.ts";

export type StageStatus = { text: string; tone: Tone; live?: boolean };

/** What a stage left behind under a name, if it is a record. */
export function artifactOf({ stageArtifacts }: Pick<StageRun, "stageArtifacts">, kind: string) {
  const payload = stageArtifacts.findLast((artifact) => artifact.kind === kind)?.payload;
  return typeof payload === "object" && payload !== null ? (payload as Record<string, unknown>) : null;
}

type ReviewResult = { status: string; findings: number | null };

/** Those that look for faults; the others of a review prepare it, or act on it. */
const REVIEWER = /^(?:code_reviewer|review_.+|org_review:.*)$/;

/** What a review came to: as it was summed up, or else as the reviewer's own answer says. */
function reviewOf(stage: StageRun, state?: TranscriptState): ReviewResult | null {
  const { status, findingCount } = artifactOf(stage, "code_review.summary") ?? {};
  if (typeof status === "string") {
    return { status, findings: Number.isInteger(findingCount) ? Number(findingCount) : null };
  }
  const answer = state?.result?.finalMessage;
  if (!answer || !stage.botSlug || !REVIEWER.test(stage.botSlug)) return null;
  const said = parseReviewerStatus(answer);
  return said && { status: said, findings: parseFindings("", answer).length };
}

const findingsText = (findings: number | null) => (findings === null ? "findings" : counted(findings, "finding"));

/** The judgement with which a verifier begins its answer, as the goal takes it; null without one. */
function verdictOf(botSlug: string, state: TranscriptState | undefined): string | null {
  const answer = state?.result?.finalMessage ?? "";
  const verdict = botSlug === "goal_verifier" ? parseGoalVerification(answer).verdict : parseGoalVerdict(answer);
  return verdict === "unknown" ? null : verdict.replace("_", " ");
}

const FIXED: Record<string, string> = {
  review_explorer: "context ready",
  review_summarizer: "brief ready",
  "browser-recording": "ready",
  intent_observer: "observation recorded",
  final_verification: "re-ran declared checks",
};

/** How far a stage is, or what came of it: which commits, too, as far as that is known. */
export function stageStatus(
  stage: StageRun,
  state: TranscriptState | undefined,
  commitCount?: number | undefined,
): StageStatus {
  const { status, botSlug } = stage;
  // The commit is made all the same, with a plain message.
  if (status === "error" && botSlug === "commit") return { text: "no message written", tone: "neutral" };
  if (status === "error") return { text: "failed", tone: "danger" };
  if (status === "cancelled") return { text: "cancelled", tone: "attention" };
  if (status === "queued") return { text: "queued", tone: "active" };
  if (isAtWork(status)) {
    const { text } = runningLine(state);
    return { text: text.charAt(0).toLowerCase() + text.slice(1), tone: "active", live: true };
  }
  const done = (text: string, tone: Tone = "success"): StageStatus => ({ text, tone });
  if (botSlug && Object.hasOwn(FIXED, botSlug)) {
    return done(FIXED[botSlug]!, botSlug === "intent_observer" ? "neutral" : "success");
  }
  if (botSlug === "goal_verifier" || botSlug === "code_verifier") {
    const verdict = verdictOf(botSlug, state);
    return done(verdict ?? (botSlug === "goal_verifier" ? "unchecked" : "complete"), toneOfVerdict(verdict));
  }
  // A hook may still refuse the commit that the message was written for.
  if (botSlug === "commit" && commitCount === 0) return done("message written", "neutral");
  const review = reviewOf(stage, state);
  if (review?.status === "skipped") return done("skipped", "neutral");
  if (review?.status === "clean") return done("clean");
  if (review?.status === "findings") return done(findingsText(review.findings), "attention");
  if (review?.status === "partial") return done("partly reviewed", "attention");
  if (review?.status === "error") return done("failed", "danger");
  return done("complete");
}

function toneOfVerdict(verdict: string | null): Tone {
  if (verdict === "proven") return "success";
  return verdict === "not proven" ? "attention" : "neutral";
}

/** An implementer whose work did not go into the thread as it is. */
function needsAttention(stage: StageRun): boolean {
  const result = implementerResultOf(stage);
  const { tone } = implementerOutcome(result, stage.status);
  return result !== null && (tone === "attention" || tone === "danger");
}

/** What a group of stages says while it is folded. What is at work hides what failed. */
export function groupStatus({ kind, stages }: Exclude<StageItem, { kind: "stage" }>): StageStatus {
  const count = (status: StageRun["status"]) => stages.filter((stage) => stage.status === status).length;
  const running = stages.filter(({ status }) => isAtWork(status)).length;
  const queued = count("queued");
  if (kind === "review") {
    if (running > 0) return { text: `${running} running`, tone: "active", live: true };
    if (queued > 0) return { text: `${queued} queued`, tone: "active" };
  } else if (running + queued > 0) {
    const word = kind === "recordings" ? "processing" : "running";
    return { text: `${running + queued} ${word}`, tone: "active", live: true };
  }
  if (count("error") > 0) return { text: `${count("error")} failed`, tone: "danger" };
  if (kind === "repeated" && stages.some(needsAttention)) return { text: "Needs attention", tone: "attention" };
  if (count("cancelled") > 0) return { text: `${count("cancelled")} cancelled`, tone: "attention" };
  if (kind === "recordings") return { text: "ready", tone: "success" };
  if (kind === "repeated") return { text: "finished", tone: "neutral" };

  const review = stages.findLast((stage) => stage.botSlug === "code_reviewer" && reviewOf(stage));
  const result = review && reviewOf(review);
  if (!result) return { text: "complete", tone: "success" };
  if (result.status === "findings") return { text: findingsText(result.findings), tone: "attention" };
  if (result.status === "partial") return { text: "partly reviewed", tone: "attention" };
  if (result.status === "error") return { text: "failed", tone: "danger" };
  return result.status === "skipped" ? { text: "skipped", tone: "neutral" } : { text: "No findings", tone: "success" };
}

const TITLES: Record<string, [title: string, noun: string]> = {
  goal_verifier: ["Goal verification", "check"],
  implementer: ["Implementation", "implementer"],
};

/** What a group of stages is called, and how many there are. */
export function groupTitle({ kind, stages }: Exclude<StageItem, { kind: "stage" }>): { title: string; count: string } {
  if (kind === "review") return { title: "Code review", count: counted(stages.length, "stage") };
  if (kind === "recordings") return { title: "Browser evidence", count: counted(stages.length, "recording") };
  const [title, noun] = TITLES[stages[0]!.botSlug ?? ""] ?? ["Steps", "step"];
  return { title, count: counted(stages.length, noun) };
}
