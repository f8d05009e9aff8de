import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { plainTextPreview } from "#shared/plain-preview.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { promptPreview } from "#shared/wakeups/prompt-preview.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import { marked, runMark, stageMark } from "../../transcript/marks.ts";
import { runLabel } from "../../transcript/run-labels.ts";
import { groupStages, type StageItem } from "../../transcript/stages/stage-groups.ts";
import { groupTitle } from "../../transcript/stages/stage-status.ts";
import { wasCancelled } from "../../transcript/was-cancelled.ts";

/** A piece of the transcript as the map shows it. */
export type MinimapItem = {
  id: string;
  kind: "prompt" | "response" | "plan" | "run" | "error" | "attachments" | "stage" | "stage-group";
  runId: string;
  /** Counted over all turns of the thread, from 1. */
  runNumber: number;
  label: string;
  excerpt: string;
  targetSelector: string;
  promptOrigin?: ConversationRun["promptOrigin"];
  at?: Date;
  stageIds?: readonly string[];
  /** What the map's words tell apart of a group. */
  rows?: readonly MinimapItem[];
  /** It stands with the composer, and has no place in the transcript yet. */
  queued?: true;
};

type DrawnRun = {
  run: ConversationRun;
  runNumber: number;
  state: TranscriptState | undefined;
  stages: readonly ConversationRun[];
  /** How many files it produced. */
  producedCount: number;
};

/** From so many pieces on a turn is one of them. */
const MERGE_FROM = 24;
const EXCERPT = 160;

/** How much of a text its preview can depend on. */
const READ = 8 * EXCERPT;

const isSameTurn = (one: DrawnRun, other: DrawnRun) =>
  one.runNumber === other.runNumber &&
  one.state === other.state &&
  one.producedCount === other.producedCount &&
  one.stages.length === other.stages.length &&
  one.stages.every((stage, at) => stage === other.stages[at]);

/** What the map's pieces say. Each is worked out once, although a growing answer asks for all of them all the time. */
export function createExcerpts() {
  const turns = new WeakMap<ConversationRun, { drawn: DrawnRun; isPlan: boolean; pieces: MinimapItem[] }>();
  const prompts = new WeakMap<ConversationRun, string>();
  const responses = new Map<string, { text: string; excerpt: string }>();
  return {
    /** The pieces of a turn, made anew only when something of it has changed. */
    pieces(drawn: DrawnRun, isPlan: boolean, make: () => MinimapItem[]): MinimapItem[] {
      const before = turns.get(drawn.run);
      if (before && before.isPlan === isPlan && isSameTurn(before.drawn, drawn)) return before.pieces;
      const pieces = make();
      turns.set(drawn.run, { drawn, isPlan, pieces });
      return pieces;
    },
    prompt(run: ConversationRun): string {
      const excerpt = prompts.get(run) ?? promptPreview(run.prompt, EXCERPT);
      prompts.set(run, excerpt);
      return excerpt;
    },
    /** What the run answered; the last that was known once its transcript is given up. */
    response(runId: string, state: TranscriptState | undefined): string {
      const known = responses.get(runId);
      const part = state?.parts.findLast((each) => each.type === "text" && each.text.trim() !== "");
      if (!part || !("text" in part)) return known?.excerpt ?? "";
      const text = part.text.slice(0, READ);
      if (text === known?.text) return known.excerpt;
      const excerpt = plainTextPreview(text, EXCERPT);
      responses.set(runId, { text, excerpt });
      return excerpt;
    },
  };
}

type Excerpts = ReturnType<typeof createExcerpts>;

/** The pieces of the runs that are drawn, in their order. */
export function minimapItems(runs: readonly DrawnRun[], excerpts: Excerpts): MinimapItem[] {
  const planned = runs.findLast(({ run }) => run.mode === "planning" && run.status === "done")?.run.id;
  const items = runs.flatMap((drawn) => {
    const isPlan = drawn.run.id === planned;
    return excerpts.pieces(drawn, isPlan, () => piecesOf(drawn, isPlan, excerpts));
  });
  return items.length < MERGE_FROM ? items : merged(items);
}

function piecesOf(drawn: DrawnRun, isPlan: boolean, excerpts: Excerpts): MinimapItem[] {
  const { run, runNumber, state, stages, producedCount } = drawn;
  const { id: runId, promptOrigin, startedAt: at, attachments } = run;
  const place = { runId, runNumber };
  const element = marked(runMark(runId));
  const response = excerpts.response(runId, state);
  const reason = state?.error?.message ?? run.errorMessage ?? "";
  const hasFailed = !wasCancelled(state) && (run.status === "error" || state?.status === "error");
  return [
    {
      ...place,
      id: `prompt:${runId}`,
      kind: "prompt",
      label: promptOrigin === "automation" ? "Automated prompt" : "Prompt",
      excerpt: excerpts.prompt(run) || "Open prompt",
      targetSelector: `#${CSS.escape(`prompt-${runId}`)}`,
      promptOrigin,
      at,
    },
    ...(attachments.length > 0
      ? [
          {
            ...place,
            id: `attachments:${runId}`,
            kind: "attachments" as const,
            label: "Attachments",
            excerpt: attachments.map(({ filename }) => filename).join(", "),
            targetSelector: `${element} [data-testid="prompt-attachment-link"]`,
          },
        ]
      : []),
    ...(response
      ? [
          {
            ...place,
            id: `response:${runId}`,
            // What a planning run answers is the plan.
            ...(isPlan ? { kind: "plan" as const, label: "Plan" } : { kind: "response" as const, label: "Response" }),
            excerpt: response,
            targetSelector: `${element} [data-chat-part-type="text"]`,
          },
        ]
      : []),
    ...(hasFailed
      ? [
          {
            ...place,
            id: `error:${runId}`,
            kind: "error" as const,
            label: "Error",
            excerpt: plainTextPreview(reason, EXCERPT) || "The run failed",
            targetSelector: `${element} [data-testid="terminal-error"]`,
          },
        ]
      : []),
    ...(producedCount > 0
      ? [
          {
            ...place,
            id: `produced:${runId}`,
            kind: "attachments" as const,
            label: "Produced files",
            excerpt: counted(producedCount, "file"),
            targetSelector: `${element} [data-run-attachments]`,
          },
        ]
      : []),
    ...groupStages(stages).map((item) => stagePiece(item, place)),
  ];
}

/** The prompts that wait, behind everything that has a place. */
export const queuedItems = (runs: readonly Pick<DrawnRun, "run" | "runNumber">[], excerpts: Excerpts): MinimapItem[] =>
  runs.map(({ run, runNumber }) => ({
    id: `queued:${run.id}`,
    kind: "prompt",
    runId: run.id,
    runNumber,
    label: "Queued prompt",
    queued: true,
    excerpt: excerpts.prompt(run),
    targetSelector: "",
    promptOrigin: run.promptOrigin,
  }));

/** Stages that stand behind one line are one piece, which leads to the first of them. */
function stagePiece(item: StageItem<ConversationRun>, place: Pick<MinimapItem, "runId" | "runNumber">): MinimapItem {
  if (item.kind === "stage") return singleStage(item.stage, place, { id: `stage:${item.key}` });
  const { key, kind, stages } = item;
  return {
    ...place,
    id: `stage:${key}`,
    kind: "stage-group",
    label: groupTitle(item).title,
    excerpt: [...new Set(stages.map((stage) => runLabel(stage)))].join(", "),
    targetSelector: marked(stageMark(stages[0]!.id)),
    stageIds: stages.map(({ id }) => id),
    // A review is told as a whole.
    ...(kind !== "review" && {
      rows: stages.map((stage) => {
        const task = plainTextPreview(stage.prompt, EXCERPT);
        return singleStage(stage, place, { excerpt: task ? `${runLabel(stage)}: ${task}` : runLabel(stage) });
      }),
    }),
  };
}

function singleStage(
  stage: ConversationRun,
  place: Pick<MinimapItem, "runId" | "runNumber">,
  own: Partial<MinimapItem>,
): MinimapItem {
  const label = runLabel(stage);
  return {
    ...place,
    id: `stage:${stage.id}`,
    kind: "stage",
    label,
    excerpt: label,
    targetSelector: marked(stageMark(stage.id)),
    stageIds: [stage.id],
    ...own,
  };
}

/** The pieces of whole turns, by those of their prompts. */
const wholeTurns = new WeakMap<MinimapItem, MinimapItem>();

function merged(items: readonly MinimapItem[]): MinimapItem[] {
  const answered = new Set(items.filter(({ kind }) => kind === "response").map(({ runId }) => runId));
  return items
    .filter(({ kind }) => kind !== "response")
    .map((item) => {
      if (item.kind !== "prompt" || !answered.has(item.runId)) return item;
      const known = wholeTurns.get(item);
      if (known) return known;
      const label = item.promptOrigin === "automation" ? "Automated run" : "Prompt & response";
      const targetSelector = marked(runMark(item.runId));
      const whole: MinimapItem = { ...item, id: `run:${item.runId}`, kind: "run", label, targetSelector };
      wholeTurns.set(item, whole);
      return whole;
    });
}
