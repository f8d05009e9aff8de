/*
 * Turns a run's timeline into a flat list of items to show, each with its content, a key and the
 * stretch of timeline it covers. `build` walks the entries in order, gathers neighbouring
 * reasoning parts into one item and looks up the others through `contentOf`. What `isFinal` calls
 * finished, from the start without a gap, stays in the instance, and the next `build` goes on
 * behind it. An instance therefore belongs to one run and is fed that run's successive states.
 */
import type { Compaction } from "#shared/events/compaction.ts";
import type { AdvisorNote, AdvisorUnavailable, InjectedPrompt, ReviewGuidance } from "#shared/events/messages.ts";
import type {
  TimelineItem,
  ToolInvocation,
  TranscriptMessagePart,
  TranscriptPart,
  TranscriptState,
} from "#shared/events/transcript-state.ts";
import { normalizeToolInvocation } from "./tool-invocation.ts";

type Content =
  | { kind: "part"; part: TranscriptPart }
  | { kind: "compaction-boundary" }
  | { kind: "compaction"; compaction: Compaction }
  | { kind: "advisor-note"; note: AdvisorNote }
  | { kind: "advisor-unavailable"; drop: AdvisorUnavailable }
  | { kind: "injected-prompt"; injected: InjectedPrompt }
  | { kind: "review-guidance"; guidance: ReviewGuidance }
  | { kind: "tool"; invocation: ToolInvocation };

/** Something that happened in a run, as its page shows it. */
export type ActivityItem = Content & {
  /** Unique within the run. */
  key: string;
  /** The first and the last entry of the timeline that it covers. The first stays when more thoughts join. */
  tlStart: number;
  /**
   * Inclusive, so it equals `tlStart` for an item made of a single entry.
   */
  tlEnd: number;
};
export type ActivityKind = ActivityItem["kind"];
export type ItemOf<Kind extends ActivityKind> = Extract<ActivityItem, { kind: Kind }>;

/** What `ActivityItems` reads of a transcript. */
export type ActivityState = Pick<
  TranscriptState,
  | "timeline"
  | "parts"
  | "tools"
  | "compactions"
  | "advisorNotes"
  | "advisorUnavailable"
  | "injectedPrompts"
  | "reviewGuidance"
>;

/** The activity of one run. What can no longer change is kept from one state to the next. */
export class ActivityItems {
  /**
   * How many entries from the start `#items` already covers, which is also the index where the
   * next build begins.
   */
  #entries = 0;
  /**
   * The entry just before that index, compared by identity. At first it is undefined, as is
   * `timeline[-1]`, so a new instance passes the check in `build`.
   */
  #lastEntry: TimelineItem | undefined;
  #items: ActivityItem[] = [];

  build(state: ActivityState): ActivityItem[] {
    const { timeline } = state;
    // Entries were taken back, or the run is read anew.
    if (this.#entries > timeline.length || timeline[this.#entries - 1] !== this.#lastEntry) {
      this.#entries = 0;
      this.#lastEntry = undefined;
      this.#items = [];
    }

    // A copy, because the loop pushes items that may still change and the caller receives this
    // array.
    const items = [...this.#items];
    const parts = new Map(state.parts.map((part) => [part.id, part]));
    let settledEntries = this.#entries;
    let settledItems = items.length;
    let isSettled = true;
    let thoughts: { parts: TranscriptMessagePart[]; tlStart: number; tlEnd: number } | null = null;

    // Once one item does not hold, nothing behind it is kept either, since the kept items must be
    // an unbroken prefix. With a running tool at 3 and a finished text at 4, `settledEntries`
    // stays at 3 and both are built again next time.
    const settle = (holds: boolean, tlEnd: number) => {
      isSettled &&= holds;
      if (!isSettled) return;
      settledEntries = tlEnd + 1;
      settledItems = items.length;
    };
    const flushThoughts = (isFollowed: boolean) => {
      if (!thoughts) return;
      const { tlStart, tlEnd } = thoughts;
      const part = mergeThoughts(thoughts.parts);
      items.push({ kind: "part", key: `part:${part.id}`, part, tlStart, tlEnd });
      thoughts = null;
      // The stream may still add to the last one.
      settle(isFollowed && part.final, tlEnd);
    };

    for (let place = this.#entries; place < timeline.length; place++) {
      const entry = timeline[place]!;
      const part = entry.kind === "part" ? parts.get(entry.id) : undefined;
      if (part?.type === "reasoning") {
        thoughts ??= { parts: [], tlStart: place, tlEnd: place };
        thoughts.parts.push(part);
        thoughts.tlEnd = place;
        continue;
      }
      // The pending thoughts go in before this entry's item to keep the order. As something
      // follows them, no further thought can join.
      flushThoughts(true);
      const content = part ? ({ kind: "part", part } as const) : contentOf(entry, state);
      if (!content) {
        // The entry has no content to show yet. It yields no item, but it stops the prefix here so
        // that the next build looks it up again.
        isSettled = false;
        continue;
      }
      items.push({ ...content, key: `${entry.kind}:${entry.id}`, tlStart: place, tlEnd: place });
      settle(isFinal(content), place);
    }
    // Thoughts at the end are never kept, even when final. The next build starts again at the
    // first of them and can merge a newcomer with them all.
    flushThoughts(false);

    if (settledEntries > this.#entries) {
      this.#entries = settledEntries;
      this.#lastEntry = timeline[settledEntries - 1];
      this.#items = items.slice(0, settledItems);
    }
    return items;
  }
}

function contentOf({ kind, id }: TimelineItem, state: ActivityState): Content | null {
  // For the kinds held in arrays the id is an index. Tools are looked up by the id itself and
  // leave this number unused.
  const place = Number(id);
  switch (kind) {
    case "part":
      // `build` handles parts that it finds, so a part gets here only when its id is not in
      // `state.parts`.
      return null;
    case "compaction-boundary":
      return { kind };
    case "compaction":
      return found(state.compactions[place], (compaction) => ({ kind, compaction }));
    case "advisor-note":
      return found(state.advisorNotes[place], (note) => ({ kind, note }));
    case "advisor-unavailable":
      return found(state.advisorUnavailable[place], (drop) => ({ kind, drop }));
    case "injected-prompt":
      return found(state.injectedPrompts[place], (injected) => ({ kind, injected }));
    case "review-guidance":
      return found(state.reviewGuidance[place], (guidance) => ({ kind, guidance }));
    case "tool":
      return found(state.tools.get(id), (tool) => ({ kind, invocation: normalizeToolInvocation(tool) }));
  }
}

const found = <Value>(value: Value | undefined, content: (value: Value) => Content) =>
  value === undefined ? null : content(value);

/**
 * Decides whether an item may be kept: a tool once it has a result, a part once it is final, and
 * answers to questions, notes and the like at once.
 */
function isFinal(content: Content): boolean {
  if (content.kind === "tool") return content.invocation.result !== null;
  return content.kind !== "part" || content.part.type === "question-answered" || content.part.final;
}

/**
 * A lone thought is returned as it is. Several get a joined id, so the item's key changes from
 * `part:r1` to `part:r1:r2` when one joins. Blank texts are dropped, and `durationMs` is left out
 * when the durations add up to 0.
 */
function mergeThoughts(parts: readonly TranscriptMessagePart[]): TranscriptMessagePart {
  const [first] = parts;
  if (parts.length === 1) return first!;
  const durationMs = parts.reduce((sum, part) => sum + (part.durationMs ?? 0), 0);
  return {
    id: parts.map(({ id }) => id).join(":"),
    type: "reasoning",
    text: parts
      .map(({ text }) => text)
      .filter((text) => text.trim())
      .join("\n\n"),
    final: parts.every(({ final }) => final),
    ...(durationMs > 0 && { durationMs }),
  };
}
