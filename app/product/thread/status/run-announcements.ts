/*
 * Turns the state of the latest run into two texts for a screen reader: an assertive one for a
 * question or permission that waits, and a polite one for how the run stands. One watcher sets
 * both at each change. Steps on the way are limited to one per interval, while urgent news such as
 * the end passes at once.
 */
import { type Ref, ref, shallowReadonly, watch } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { wasCancelled } from "../../transcript/was-cancelled.ts";

/** So often at most a screen reader tells what a run is doing. */
const MIN_INTERVAL = 10_000;

type Announcement = { text: string; urgent: boolean };

/** What a screen reader says of the latest run while the person does something else. */
export function useRunAnnouncements(
  state: Readonly<Ref<TranscriptState | null | undefined>>,
  {
    preparing,
    queued = ref(false),
    now = Date.now,
  }: { preparing: Readonly<Ref<boolean>>; queued?: Readonly<Ref<boolean>>; now?: () => number },
) {
  const polite = ref("");
  const assertive = ref("");
  // What the polite text said last and when. Negative infinity lets the first message through
  // whatever the clock says.
  let last = { text: "", urgent: false, at: Number.NEGATIVE_INFINITY, sessionId: null as string | null };

  watch(
    [state, preparing, queued],
    ([run, isPreparing, isQueued]) => {
      assertive.value = run ? whatItAsks(run) : "";
      // Another session starts afresh, so that its "Run finished." is spoken even if the run
      // before ended with the same words, and its first step need not wait.
      if (run && run.sessionId !== last.sessionId) {
        last = { text: "", urgent: false, at: Number.NEGATIVE_INFINITY, sessionId: run.sessionId };
      }
      const waits = isPreparing ? "Preparing your thread…" : isQueued ? "Run queued." : null;
      const next = run ? standing(run) : waits && { text: waits, urgent: true };
      // Nothing to say gives undefined here, which differs from the empty text, so the polite text
      // still gets cleared below.
      if (next?.text === last.text) return;
      // A step one second after another is held back and the former stays. If the last message was
      // urgent, such as "Run finished.", it is cleared instead, as it no longer holds.
      if (next && (next.urgent || now() - last.at >= MIN_INTERVAL)) {
        last = { ...last, ...next, at: now() };
        polite.value = next.text;
      } else if (!next || last.urgent) {
        // Whoever reads the page by ear must not find there what is over.
        polite.value = "";
      }
    },
    { immediate: true },
  );

  return { polite: shallowReadonly(polite), assertive: shallowReadonly(assertive) };
}

function whatItAsks({ pendingQuestion, pendingPermission }: TranscriptState): string {
  if (pendingQuestion) return spoken(`Tarn is waiting for your answer. ${pendingQuestion.prompt}`);
  if (!pendingPermission) return "";
  const { toolName, reason } = pendingPermission;
  return spoken(`Tarn needs your permission to run ${toolName}. ${reason}`);
}

function standing(run: TranscriptState) {
  const { status, pendingQuestion, pendingPermission, error, statusLabel } = run;
  const said = (text: string, urgent: boolean): Announcement => ({ text: spoken(text), urgent });
  // The assertive text already speaks of these, so the polite one falls silent.
  if (pendingQuestion || pendingPermission) return null;
  if (status === "done") return said("Run finished.", true);
  // Must come before the check for an error, because a cancelled run can have the status "error"
  // too.
  if (wasCancelled(run)) return said("Run cancelled.", true);
  if (status === "error") return said(`Run failed. ${error?.message ?? ""}`, true);
  return status === "streaming" ? said(`Working. ${statusLabel ?? ""}`, false) : null;
}

/** Marks that stand for typography mean nothing to the ear. */
function spoken(text: string): string {
  // "**Which** one?" becomes "Which one?". Trimming also removes the space left behind when a
  // label or message is missing.
  return text
    .replace(/[`*_#]+/g, "")
    .replace(/\s+/g, " ")
    .trim();
}
