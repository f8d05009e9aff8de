/*
 * Sorts the stages of a turn into single items and groups, and picks an icon for each slug.
 * Grouping goes over the list twice: first neighbours of a kind are gathered into runs, then each
 * run becomes a group or falls back to single stages. The order of the stages is kept throughout.
 */
import {
  PhArrowsMerge,
  PhChecks,
  PhClipboardText,
  PhCode,
  PhEye,
  PhGitCommit,
  PhGitPullRequest,
  PhMagnifyingGlass,
  PhRobot,
  PhTarget,
  PhVideoCamera,
} from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";

/** A run that works for another one: a review, a check, a commit. */
export type StageRun = Pick<ConversationRun, "id" | "status" | "botSlug" | "parentRunId" | "stageArtifacts">;

export type StageItem<Stage extends StageRun = StageRun> =
  | { kind: "stage"; key: string; stage: Stage }
  | { kind: "review" | "recordings" | "repeated"; key: string; stages: readonly Stage[] };

/**
 * Anchored at both ends, so a slug that merely contains one of these names does not count as a
 * review.
 */
const REVIEW = /^(?:code_reviewer|code_review_applier|code_verifier|final_verification|review_.+|org_review:.*)$/;
const REPEATABLE = ["goal_verifier", "implementer"];

const icons: Record<string, Component> = {
  workspace_base_update: PhArrowsMerge,
  commit: PhGitCommit,
  pull_request: PhGitPullRequest,
  goal_verifier: PhTarget,
  plan_reviewer: PhClipboardText,
  implementer: PhCode,
  "browser-recording": PhVideoCamera,
  intent_observer: PhEye,
  final_verification: PhChecks,
};

export function stageIcon(slug: string | null): Component {
  // `hasOwn` keeps a slug such as "constructor" from finding an inherited member. The table also
  // goes first, so `final_verification` has its own icon although the review pattern matches it.
  if (slug && Object.hasOwn(icons, slug)) return icons[slug]!;
  return slug && REVIEW.test(slug) ? PhMagnifyingGlass : PhRobot;
}

function groupKindOf({ botSlug }: StageRun): "review" | "recordings" | "repeated" | null {
  if (!botSlug) return null;
  if (REVIEW.test(botSlug)) return "review";
  if (botSlug === "browser-recording") return "recordings";
  return REPEATABLE.includes(botSlug) ? "repeated" : null;
}

/** Puts stages of a kind that follow one another together. A review is a group from its first stage on. */
export function groupStages<Stage extends StageRun>(stages: readonly Stage[]): StageItem<Stage>[] {
  const runs: { kind: ReturnType<typeof groupKindOf>; stages: Stage[] }[] = [];
  for (const stage of stages) {
    const kind = groupKindOf(stage);
    const last = runs.at(-1);
    const first = last?.stages[0]?.botSlug;
    // The same work can be reviewed again, and each review has findings of its own.
    const isNext = stage.botSlug === "code_reviewer" && first === "code_reviewer";
    // Stages without a kind never join. Repeated ones need the same slug as well: two
    // `goal_verifier` stages and then an `implementer` give a run of two and a run of one.
    const joins = kind && kind === last?.kind && !isNext && (kind !== "repeated" || first === stage.botSlug);
    if (joins) last.stages.push(stage);
    else runs.push({ kind, stages: [stage] });
  }
  return runs.flatMap(({ kind, stages: members }): StageItem<Stage>[] => {
    const isGroup = members.length > 1 || (kind === "review" && members[0]!.botSlug === "code_reviewer");
    // The key hangs on the first member, so it stays the same while later stages join the group.
    if (kind && isGroup) return [{ kind, key: `${kind}:${members[0]!.id}`, stages: members }];
    return members.map((stage) => ({ kind: "stage", key: stage.id, stage }));
  });
}
