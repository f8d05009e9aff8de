/*
 * Finds the words that a comment was written on, highlights them and scrolls to them. `locate`
 * ends any earlier attempt and looks at once; failing that, it asks the page to unfold the part
 * and looks again at every change of the document until the words are found, the time is up or the
 * attempt is stopped. The highlight has one name for the whole document, so a newly found place
 * replaces the last.
 */
import { nextTick, onScopeDispose, ref } from "vue";
import { useTranscriptPage } from "../provide-transcript.ts";
import { type MessageLocation, reanchorMessageSelection } from "./message-selection.ts";

const HIGHLIGHT = "message-annotation";
const GIVE_UP_MS = 8_000;

function messageElement({ runId, role, partId }: MessageLocation): HTMLElement | null {
  const part = partId ? `[data-message-part-id="${CSS.escape(partId)}"]` : "";
  return document.querySelector(`[data-message-run-id="${CSS.escape(runId)}"][data-message-role="${role}"]${part}`);
}

/** Shows where in its message a comment was written, as soon as the message is there. */
export function useLocatedMessage(commentId: () => string, location: () => MessageLocation) {
  const page = useTranscriptPage();
  const status = ref("");
  let marked: HTMLElement | null = null;
  let attempt = new AbortController();

  // Ends the search and takes back the mark and the status, but leaves the painted highlight,
  // which only `clearHighlight` removes.
  function stop(): void {
    attempt.abort();
    marked?.removeAttribute("data-message-annotation-id");
    marked = null;
    status.value = "";
  }
  onScopeDispose(stop);

  function find(): boolean {
    const element = messageElement(location());
    const range = element && reanchorMessageSelection(element, location());
    if (!range) return false;
    const holder = range.startContainer.parentElement;
    // The mark goes on the innermost element around the first selected words, so that scrolling
    // centres these and not a long message.
    marked = holder && element.contains(holder) ? holder : element;
    marked.setAttribute("data-message-annotation-id", commentId());
    CSS.highlights?.set(HIGHLIGHT, new Highlight(range));
    marked.scrollIntoView({ block: "center" });
    status.value = "Original selected text found and highlighted.";
    window.dispatchEvent(new CustomEvent("tarn:message-annotation-located", { detail: { commentId: commentId() } }));
    return true;
  }

  return {
    status,
    stop,
    /** Leaves nothing highlighted. */
    clearHighlight: () => void CSS.highlights?.delete(HIGHLIGHT),
    async locate(): Promise<void> {
      stop();
      attempt = new AbortController();
      const { signal } = attempt;
      await nextTick();
      // During the wait a newer `locate` or a `stop` may have ended this attempt, which must then
      // touch nothing.
      if (signal.aborted || find()) return;
      const { runId, partId } = location();
      if (partId) page?.unfold?.(runId, partId);
      // The turn may still have to be drawn, or its transcript to be read.
      const changes = new MutationObserver(() => {
        if (find()) end();
      });
      const timer = setTimeout(() => {
        end();
        status.value = "The original text is not currently available. The saved quote is preserved here.";
      }, GIVE_UP_MS);
      // Timer and observer go together: a timer left behind would overwrite the status of a later
      // success.
      const end = () => {
        clearTimeout(timer);
        changes.disconnect();
      };
      signal.addEventListener("abort", end);
      changes.observe(document.body, { childList: true, characterData: true, subtree: true });
    },
  };
}
