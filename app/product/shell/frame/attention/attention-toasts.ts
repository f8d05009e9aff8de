import { onScopeDispose, type Ref, watch } from "vue";
import { toast } from "#kit/toast.ts";
import type { Tone } from "#kit/tones.ts";
import { isLive } from "#shared/product/run-status.ts";
import { shownTitle } from "#shared/product/thread-title.ts";
import { attentionStyle } from "../../base/status/attention.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";

type AttentionToastsOptions = {
  threads: Readonly<Ref<readonly ThreadSummary[]>>;
  /** Whose threads they are; null while that is not known. */
  userId: Readonly<Ref<string | null>>;
  /** The threads that the person has in front of them. */
  threadsInView: Readonly<Ref<readonly string[]>>;
  openThread(threadId: string): unknown;
};

/** What is compared of a thread from one list to the next. */
type Snapshot = {
  attention: NonNullable<ThreadSummary["attention"]>["kind"] | null;
  attentionRunId: string | null;
  isRunLive: boolean;
  /** A run, or what follows it, such as a review. */
  isUnderWay: boolean;
};

type Notice = { text: string; tone: Tone };

const DONE_MS = 15_000;

const toastId = (threadId: string) => `attention-${threadId}`;

/** Tells the person, wherever they are in the window, when another of their threads needs them or is done. */
export function useAttentionToasts({ threads, userId, threadsInView, openThread }: AttentionToastsOptions): void {
  let snapshots = new Map<string, Snapshot>();
  /** What the toasts on screen say, by thread, in the order in which they came. */
  const shown = new Map<string, Notice>();

  function withdraw(threadId: string): void {
    if (!shown.delete(threadId)) return;
    toast.dismiss(toastId(threadId));
    draw();
  }
  function withdrawAll(): void {
    for (const threadId of shown.keys()) toast.dismiss(toastId(threadId));
    shown.clear();
  }

  function draw(): void {
    const newest = [...shown.keys()].at(-1);
    for (const [threadId, notice] of shown) {
      const open = () => {
        withdraw(threadId);
        openThread(threadId);
      };
      const forget = () => {
        // One that was withdrawn may leave only after the thread's next has come.
        if (shown.get(threadId) !== notice) return;
        shown.delete(threadId);
        draw();
      };
      toast.info(notice.text, {
        id: toastId(threadId),
        // What waits for the person stays. What is done stands in the inbox as well.
        duration: notice.tone === "success" ? DONE_MS : Number.POSITIVE_INFINITY,
        tone: notice.tone,
        action: { label: "Open", onClick: open },
        ...(shown.size > 1 && threadId === newest && { cancel: { label: "Dismiss all", onClick: withdrawAll } }),
        onDismiss: forget,
        onAutoClose: forget,
      });
    }
  }

  function compare(thread: ThreadSummary): void {
    const before = snapshots.get(thread.id);
    // What was so before the person came is no news.
    if (!before) return;
    const now = snapshotOf(thread);
    if (threadsInView.value.includes(thread.id)) return withdraw(thread.id);
    const isNew = now.attention !== before.attention || now.attentionRunId !== before.attentionRunId;
    const notice = now.attention ? isNew && askNotice(thread) : endNotice(thread, before, now);
    if (notice) {
      shown.delete(thread.id);
      shown.set(thread.id, notice);
      draw();
    } else if ((before.attention && !now.attention) || (now.isUnderWay && !before.isUnderWay)) {
      // What it said last is not so any more.
      withdraw(thread.id);
    }
  }

  watch(
    [threads, userId],
    ([listed, user], [, userBefore]) => {
      if (user !== userBefore) {
        snapshots = new Map();
        withdrawAll();
      }
      if (user === null) return;
      for (const thread of listed) if (!thread.isLeadCycle) compare(thread);
      snapshots = new Map(listed.map((thread) => [thread.id, snapshotOf(thread)]));
      for (const threadId of [...shown.keys()]) if (!snapshots.has(threadId)) withdraw(threadId);
    },
    { immediate: true },
  );
  watch(threadsInView, (ids) => ids.forEach(withdraw));
  onScopeDispose(withdrawAll);
}

function snapshotOf({ attention, goesOn, latestStatus }: ThreadSummary): Snapshot {
  const isRunLive = latestStatus !== null && isLive(latestStatus);
  return {
    attention: attention?.kind ?? null,
    attentionRunId: attention?.runId ?? null,
    isRunLive,
    isUnderWay: isRunLive || goesOn !== null,
  };
}

const quoted = (thread: ThreadSummary) => `"${shownTitle(thread)}"`;

function askNotice(thread: ThreadSummary): Notice {
  const { kind, need } = thread.attention!;
  const asks = {
    permission: "needs your approval",
    plan: "has a plan ready for review",
    question: "has a question for you",
  };
  return {
    text: `${quoted(thread)} ${kind === "response" ? attentionStyle(need).toast : asks[kind]}`,
    tone: "attention",
  };
}

/** A failure is told at once. What went well is finished when nothing follows it any more. */
function endNotice(thread: ThreadSummary, before: Snapshot, now: Snapshot): Notice | null {
  if (thread.latestStatus === "error" && before.isRunLive)
    return { text: `${quoted(thread)} hit an error`, tone: "danger" };
  const isFinished = thread.latestStatus === "done" && before.isUnderWay && !now.isUnderWay;
  return isFinished ? { text: `${quoted(thread)} finished`, tone: "success" } : null;
}
