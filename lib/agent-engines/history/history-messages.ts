import { estimateMessageTokens, SUMMARY_PREFIX } from "#lib/ai-models/history-compression.ts";
import {
  attachmentToImagePart,
  clarifyInlineTextAttachmentReferences,
  embeddedImageMarker,
  isEmbeddableImageMediaType,
  type ModelAttachment,
  renderAttachmentAsText,
  shouldInspectAttachmentAsFile,
  workspaceAttachmentRelativePath,
} from "./attachment-text.ts";
import { type HistoryWindow, planHistoryWindow, type WindowPlan } from "./history-window.ts";
import { type PinCandidate, renderPinnedMessage, selectPinnedPrompts } from "./pinned-prompts.ts";
import type { NativeMessage } from "./render-transcript.ts";

/** A message of the history that stands before a run's prompt. */
export type HistoryMessage = {
  role: "user" | "assistant";
  text: string;
  /** The same in the model client's form. */
  messages?: NativeMessage[];
  /** The earlier run that it replays. */
  runId?: string;
  /** What it stands for. */
  source?: string;
};

/** One earlier run: its prompt, then its answer, as far as there is either. */
export type RunGroup = { runId: string; messages: HistoryMessage[] };

export type MessagePlan = {
  window: WindowPlan;
  /** The runs outside the window are to be summarised before the run begins. */
  foldAtDispatch: boolean;
  oldestReplayedIndex?: number;
};

export function planThreadHistoryMessages(groups: readonly RunGroup[], settings: HistoryWindow): MessagePlan {
  const window = planHistoryWindow(
    groups.map(({ messages }) => messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0)),
    settings,
  );
  const foldAtDispatch = window.fold === "dispatch";
  const oldest = foldAtDispatch ? window.keepFrom : 0;
  return { window, foldAtDispatch, ...(oldest < groups.length && { oldestReplayedIndex: oldest }) };
}

/** Puts the history together: what stands for the oldest runs first, then the runs themselves. */
export function assembleThreadHistoryMessages({
  groups,
  plan,
  handoff,
  summary,
  pinCandidates = [],
  annotation,
}: {
  groups: readonly RunGroup[];
  plan: MessagePlan;
  handoff?: string | undefined;
  summary?: string | undefined;
  pinCandidates?: readonly PinCandidate[];
  annotation?: string | undefined;
}): HistoryMessage[] {
  const messagesOf = (part: readonly RunGroup[], source: string) =>
    part.flatMap(({ messages }) => messages.map((message) => ({ ...message, source })));
  const said = (text: string | undefined, source: string): HistoryMessage[] =>
    text ? [{ role: "user", text, source }] : [];

  const overflow = plan.foldAtDispatch ? groups.slice(0, plan.window.keepFrom) : [];
  const replayed = plan.oldestReplayedIndex === undefined ? [] : groups.slice(plan.oldestReplayedIndex);
  const pinned = renderPinnedMessage(selectPinnedPrompts(pinCandidates));
  return [
    ...said(handoff, "context-handoff"),
    ...said(summary && SUMMARY_PREFIX + summary, "compaction-summary"),
    ...messagesOf(overflow, "thread-history-overflow"),
    ...(pinned ? [pinned] : []),
    ...messagesOf(replayed, "thread-history"),
    ...said(annotation, "wireframe-annotations"),
  ];
}

/** The images that a model is shown again: those of the latest runs, and within a run the first ones. */
export function selectEmbeddableImages({
  rows,
  attachmentsByRun,
  visionCapable,
  budget,
}: {
  /** Run ids, oldest first. */
  rows: readonly string[];
  attachmentsByRun: ReadonlyMap<string, readonly ModelAttachment[]>;
  visionCapable: boolean;
  budget: number;
}): ReadonlySet<ModelAttachment> {
  if (!visionCapable) return new Set();
  const images = rows.toReversed().flatMap((runId) => attachmentsByRun.get(runId)?.filter(isEmbeddable) ?? []);
  return new Set(images.slice(0, Math.max(0, budget)));
}

function isEmbeddable(attachment: ModelAttachment): boolean {
  return isEmbeddableImageMediaType(attachment.mediaType) && !shouldInspectAttachmentAsFile(attachment);
}

/** An earlier prompt with its files; null when it holds nothing. */
export function renderHistoryUserMessage({
  runId,
  prompt,
  attachments,
  embeddedImages,
}: {
  runId: string;
  prompt: string;
  attachments: readonly ModelAttachment[];
  embeddedImages: ReadonlySet<ModelAttachment>;
}): HistoryMessage | null {
  const images = attachments.filter((attachment) => embeddedImages.has(attachment));
  const files = attachments.map((attachment, index) =>
    embeddedImages.has(attachment)
      ? embeddedImageMarker(attachment)
      : renderAttachmentAsText(attachment, {
          workspaceRelativePath: workspaceAttachmentRelativePath(runId, index, attachment.filename),
        }),
  );
  const text = clarifyInlineTextAttachmentReferences(prompt, attachments) + files.join("");
  if (!text.trim() && images.length === 0) return null;
  const content = [...(text.trim() ? [{ type: "text" as const, text }] : []), ...images.map(attachmentToImagePart)];
  return { role: "user", text, runId, ...(images.length > 0 && { messages: [{ role: "user", content }] }) };
}
