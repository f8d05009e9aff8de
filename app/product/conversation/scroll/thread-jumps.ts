import { useEventListener } from "@vueuse/core";
import type { Ref } from "vue";
import { isTextEditing } from "../../shell/base/key-targets.ts";
import type { TranscriptScroll } from "./transcript-scroll.ts";

/** A place that a reader can jump to, by how far the thread is scrolled there. */
export type JumpTarget = { id: string; top: number };

/** Where a run begins and ends, and its last words where they are drawn. */
type Place = { id: string; top: number; bottom: number; answer: number | null };

const NEAR_PX = 8;

/** The beginnings, answers and ends of runs, from the start of the thread to its end. What nearly coincides is one. */
export function jumpTargets(runs: readonly Place[], largest: number): JumpTarget[] {
  const places = runs.flatMap(({ id, top, bottom, answer }) => [
    { id: `run-${id}-start`, top },
    ...(answer === null ? [] : [{ id: `run-${id}-answer`, top: answer }]),
    { id: `run-${id}-end`, top: bottom },
  ]);
  const targets: JumpTarget[] = [];
  for (const { id, top } of [{ id: "thread-start", top: 0 }, ...places.toSorted((one, other) => one.top - other.top)]) {
    const clamped = Math.min(Math.max(top, 0), largest);
    if (targets.length === 0 || clamped - targets.at(-1)!.top >= NEAR_PX) targets.push({ id, top: clamped });
  }
  return targets;
}

type ThreadJumpsOptions = {
  scroller: Readonly<Ref<HTMLElement | null>>;
  content: Readonly<Ref<HTMLElement | null>>;
  scroll: TranscriptScroll;
  /** The keys are for this page. */
  active: Readonly<Ref<boolean>>;
};

const KEYS: Partial<Record<string, 1 | -1>> = {
  ArrowUp: -1,
  ArrowDown: 1,
};

/** Lets the reader go through a thread from one place worth reading to the next, also with Option and the arrows. */
export function useThreadJumps({ scroller, content, scroll, active }: ThreadJumpsOptions): (step: 1 | -1) => void {
  function measure(): JumpTarget[] {
    const { scrollTop, scrollHeight, clientHeight } = scroller.value!;
    const above = scrollTop - scroll.topLine();
    const runs = [...content.value!.querySelectorAll<HTMLElement>(':scope > [data-testid^="run-"]')].map(
      (run): Place => {
        const { top, bottom } = run.getBoundingClientRect();
        // Asked for more, the browser would draw every run that is out of view.
        const isDrawn = run.firstElementChild?.checkVisibility({ contentVisibilityAuto: true });
        const answer = isDrawn ? [...run.querySelectorAll('[data-chat-part-type="text"]')].at(-1) : null;
        return {
          id: run.dataset["testid"]!.slice("run-".length),
          top: top + above,
          bottom: bottom + above,
          answer: answer ? answer.getBoundingClientRect().top + above : null,
        };
      },
    );
    return jumpTargets(runs, scrollHeight - clientHeight);
  }

  function jump(step: 1 | -1): void {
    if (!scroller.value || !content.value) return;
    const targets = measure();
    const { scrollTop } = scroller.value;
    const next =
      step > 0
        ? targets.find(({ top }) => top >= scrollTop + NEAR_PX)
        : targets.findLast(({ top }) => top <= scrollTop - NEAR_PX);
    if (!next) return;
    // Whoever goes to the end follows what comes there.
    if (step > 0 && next === targets.at(-1)) scroll.repinToBottom();
    else scroll.moveTo(next.top);
  }

  useEventListener(window, "keydown", (event) => {
    const step = KEYS[event.key];
    const { altKey, ctrlKey, metaKey, shiftKey, target, defaultPrevented } = event;
    if (!step || !active.value || !altKey || ctrlKey || metaKey || shiftKey || defaultPrevented) return;
    const isPage = target === document.body || scroller.value?.contains(target as Node);
    // There the keys move through what is written.
    const hasWords = Boolean((target as HTMLInputElement).value || (target as HTMLElement).textContent);
    if (!isPage || (isTextEditing(target) && hasWords)) return;
    event.preventDefault();
    jump(step);
  });
  return jump;
}
