import { isAskUserCall } from "#shared/events/tool-calls.ts";
import type {
  TimelineItem,
  ToolInvocation,
  TranscriptMessagePart,
  TranscriptPart,
  TranscriptState,
} from "#shared/events/transcript-state.ts";
import { askedQuestion } from "../../transcript/activity/asked-question.ts";
import { normalizeToolInvocation } from "../../transcript/activity/tool-invocation.ts";
import {
  marked,
  messageMark,
  partMark,
  runMark,
  stageMark,
  TOOL_HEADER_MARK,
  toolCallSelector,
} from "../../transcript/marks.ts";
import { toolCallSearchLabel } from "../../transcript/tools/tool-labels.ts";
import { toPlainText } from "./plain-text.ts";
import { flattenToolValue } from "./tool-value.ts";
import { writtenWords } from "./written-words.ts";

export type SearchKind =
  "message" | "prompt" | "text" | "answer" | "reasoning" | "tool-name" | "tool-args" | "tool-result";

/** A text that can be found, and the way to where it is drawn. */
export type SearchDocument = {
  readonly key: string;
  readonly kind: SearchKind;
  /** The piece of the transcript that holds it. */
  readonly entryId: string;
  readonly runId: string | null;
  readonly stageId: string | null;
  readonly text: string;
  /** The element around it, and within that the first of these that is there; an empty one is the scope itself. */
  readonly scope: string;
  readonly selectors: readonly string[];
  /** Which of the diagrams within that element shows it. */
  readonly diagram?: number;
  /** The folded parts that hold it, and those to open on the way. */
  readonly reveal: readonly string[];
  readonly open: readonly string[];
  /** The call whose text it is. */
  readonly callId?: string;
};

/** What is read of a transcript. */
const READ = [
  "timeline",
  "parts",
  "tools",
  "injectedPrompts",
  "compactions",
  "advisorNotes",
  "reviewGuidance",
] as const satisfies readonly (keyof TranscriptState)[];
type SearchedState = Pick<TranscriptState, (typeof READ)[number]>;

export type SearchEntry =
  | {
      kind: "message";
      id: string;
      body: string;
      /** The run with which it is drawn. */
      runId?: string;
      /** The message below which it stands. */
      replyTo?: string;
    }
  | {
      kind: "run";
      id: string;
      prompt: string;
      state: SearchedState | undefined;
      stages?: readonly { id: string; state: SearchedState | undefined }[];
      /** The run with which its prompt stands until that takes it in. */
      steers?: string | undefined;
    };

/** Whose texts they are: a run's own, or those of a stage that is drawn within it. */
type Owner = { entryId: string; runId: string; stageId: string | null; scope: string };

type Draft = Pick<SearchDocument, "key" | "kind" | "text" | "selectors"> &
  Partial<Pick<SearchDocument, "reveal" | "open" | "callId" | "diagram">>;

const MAX_TOOL_TEXT = 40_000;

/** What is shown as a picture: its words stand in no text of the page. */
const DIAGRAM = /^[ \t]*(`{3,}|~{3,})mermaid\b.*\n((?:.*\n)*?)^[ \t]*\1.*$/gim;

/** Turns the transcript into texts to search. What has not changed since the last time is taken from there. */
export function createThreadFindIndex() {
  const states = new Map<string, { state: SearchedState; documents: readonly SearchDocument[] }>();
  const plain = new Map<string, { source: string; text: string }>();
  const labels = new WeakMap<ToolInvocation["call"], string>();

  function plainText(key: string, source: string): string {
    const known = plain.get(key);
    if (known?.source === source) return known.text;
    const text = toPlainText(source);
    plain.set(key, { source, text });
    return text;
  }

  function labelOf(call: ToolInvocation["call"]): string {
    const known = labels.get(call) ?? toolCallSearchLabel(call);
    labels.set(call, known);
    return known;
  }

  function documentsOf(owner: Owner, state: SearchedState | undefined): readonly SearchDocument[] {
    if (!state) return [];
    const id = owner.stageId ?? owner.runId;
    const known = states.get(id);
    if (known && isSame(known.state, state)) return known.documents;
    const documents = [...drafts(id, state)]
      .filter(({ text }) => text.trim() !== "")
      .map((draft) => ({ reveal: [], open: [], ...draft, ...owner, key: `${id}:${draft.key}` }));
    states.set(id, { state, documents });
    return documents;
  }

  function* drafts(ownerId: string, state: SearchedState): Generator<Draft> {
    const { timeline, parts, tools, injectedPrompts } = state;
    const partById = new Map(parts.map((part) => [part.id, part]));
    const children = Map.groupBy(tools.values(), ({ call }) => call.parentCallId);
    const visited = new Set<string>();

    function* callDrafts(original: ToolInvocation, chain: readonly string[]): Generator<Draft> {
      const invocation = normalizeToolInvocation(original);
      const { id, args } = invocation.call;
      if (visited.has(id)) return;
      visited.add(id);
      const element = toolCallSelector(id);
      if (chain.length === 0 && isAskUserCall(invocation.call)) {
        // It stands in the talk, and not among the agent's work.
        const { exchanges } = askedQuestion(invocation);
        const texts = exchanges.flatMap(({ question, answer }, index) => [
          plainText(`${id}:${index}`, question),
          answer,
        ]);
        yield { key: `tool:${id}`, kind: "answer", text: texts.join("\n"), selectors: [element] };
        return;
      }
      const place = { reveal: [chain[0] ?? id], callId: id };
      const inside = { ...place, selectors: [element], open: [...chain, id] };
      yield {
        ...place,
        key: `tool:${id}:name`,
        kind: "tool-name",
        text: labelOf(original.call),
        selectors: [`${element} ${marked(TOOL_HEADER_MARK)}`, element],
        open: chain,
      };
      yield { key: `tool:${id}:args`, kind: "tool-args", text: flattenToolValue(args, MAX_TOOL_TEXT), ...inside };
      const result = invocation.result?.result ?? invocation.result?.error;
      yield { key: `tool:${id}:result`, kind: "tool-result", text: flattenToolValue(result, MAX_TOOL_TEXT), ...inside };
      const steps = [...(children.get(id) ?? [])].sort((one, other) => one.call.startedAt - other.call.startedAt);
      for (const step of steps) yield* callDrafts(step, [...chain, id]);
    }

    let thoughts: TranscriptMessagePart[] = [];
    function* thoughtsSoFar(): Generator<Draft> {
      if (thoughts.length === 0) return;
      const id = thoughts.map((part) => part.id).join(":");
      const text = thoughts.map((part) => part.text).join("\n\n");
      const folds = { reveal: [`part:${id}`], open: [`part:${thoughts[0]!.id}`] };
      thoughts = [];
      yield {
        key: id,
        kind: "reasoning",
        text: plainText(`${ownerId}:${id}`, text),
        selectors: [marked(partMark(id))],
        ...folds,
      };
    }

    for (const entry of timeline) {
      const part = entry.kind === "part" ? partById.get(entry.id) : undefined;
      if (part?.type === "reasoning") {
        thoughts.push(part);
        continue;
      }
      yield* thoughtsSoFar();
      const invocation = entry.kind === "tool" ? tools.get(entry.id) : undefined;
      const injected = entry.kind === "injected-prompt" ? injectedPrompts[Number(entry.id)] : undefined;
      if (part) yield* partDrafts(part);
      else if (invocation) yield* callDrafts(invocation, []);
      else if (injected) {
        yield {
          key: `injected:${entry.id}`,
          kind: "prompt",
          text: injected.text,
          selectors: [promptSelector(injected.runId ?? "")],
        };
      }
      const remark = remarkOf(entry, state);
      if (remark) {
        const key = `${entry.kind}:${entry.id}`;
        const text = plainText(`${ownerId}:${key}`, remark.text);
        yield { ...remark, text, key, selectors: [`[data-activity="${key}"]`], reveal: [key], open: [key] };
      }
    }
    yield* thoughtsSoFar();

    function* partDrafts(part: TranscriptPart): Generator<Draft> {
      const { id } = part;
      const place = { key: id, selectors: [marked(partMark(id))], reveal: [`part:${id}`] };
      if (part.type === "question-answered") {
        yield { ...place, kind: "answer", text: `${part.prompt}\n${part.answer}` };
        return;
      }
      yield { ...place, kind: "text", text: plainText(`${ownerId}:${id}`, writtenWords(part.text)) };
      for (const [diagram, [, , source]] of [...part.text.matchAll(DIAGRAM)].entries())
        yield { ...place, key: `${id}:diagram-${diagram}`, kind: "text", text: source!, diagram };
    }
  }

  function documentsOfEntry(entry: SearchEntry): SearchDocument[] {
    if (entry.kind === "message") {
      const { id, body, runId = id, replyTo } = entry;
      const text = plainText(`message:${id}`, body);
      const place = { entryId: runId, runId: null, stageId: null, scope: marked(messageMark(replyTo ?? id)) };
      const document = { ...place, key: `message:${id}`, kind: "message" as const, text };
      // Around its words stand the quote that it is about, its author and the answers to it.
      const note = replyTo ? `[id$="${CSS.escape(id)}"]` : ":scope > article";
      return text.trim() ? [{ ...document, selectors: [`${note} > [data-markdown]`, ""], reveal: [], open: [] }] : [];
    }
    const { id, prompt, state, stages = [], steers = id } = entry;
    const owner: Owner = { entryId: steers, runId: steers, stageId: null, scope: marked(runMark(steers)) };
    const text = plainText(`prompt:${id}`, prompt);
    const selectors = [promptSelector(id), `#${CSS.escape(`prompt-${id}`)}`];
    const asked = { ...owner, key: `prompt:${id}`, kind: "prompt" as const, text, selectors, reveal: [], open: [] };
    return [
      ...(text.trim() ? [asked] : []),
      ...documentsOf(owner, state),
      ...stages.flatMap((stage) =>
        documentsOf({ ...owner, stageId: stage.id, scope: marked(stageMark(stage.id)) }, stage.state),
      ),
    ];
  }

  return {
    /** The texts of one piece of the transcript, in the order in which they are read. */
    documentsOf: documentsOfEntry,
    build: (entries: readonly SearchEntry[]): SearchDocument[] => entries.flatMap(documentsOfEntry),
  };
}

const promptSelector = (runId: string) => `[data-message-role="prompt"][data-message-run-id="${CSS.escape(runId)}"]`;

const isSame = (one: SearchedState, other: SearchedState) => READ.every((field) => one[field] === other[field]);

/** What was written to the agent on the way, or to the person about it. */
function remarkOf({ kind, id }: TimelineItem, state: SearchedState): { kind: SearchKind; text: string } | null {
  const place = Number(id);
  if (kind === "review-guidance") return { kind: "text", text: state.reviewGuidance[place]?.text ?? "" };
  if (kind === "compaction") return { kind: "reasoning", text: state.compactions[place]?.summary ?? "" };
  if (kind !== "advisor-note") return null;
  const { severity, text = "" } = state.advisorNotes[place] ?? {};
  return { kind: severity === "blocker" ? "text" : "reasoning", text };
}
