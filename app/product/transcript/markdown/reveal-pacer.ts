import { computed, onScopeDispose, type Ref, ref, shallowRef, watch } from "vue";

const LOWEST_RATE = 0.03;
const SHORTEST_GAP_MS = 30;
const NEW_GAP_WEIGHT = 0.4;
/** The first wait is guessed from how much came at once. */
const FIRST_GAP_MS = 250;
const FIRST_GAP_CHARACTERS_PER_MS = 0.5;
const EXPECTED_GAP_MS = { least: 50, most: 1_200 };
/** A page that stood still this long catches up at once. */
const STALL_MS = 1_000;
const FINISH_MS = 250;
const MEMORY_MS = 60_000;

type PacerOptions = {
  /** What the last text that streamed here taught. */
  priorGapMs?: number | undefined;
  onGap?: ((gapMs: number) => void) | undefined;
};

/** Lets text that arrives in lumps appear evenly: so fast that it is all there when the next lump is due. */
export function createRevealPacer(initialLength = 0, { priorGapMs, onGap }: PacerOptions = {}) {
  let received = initialLength;
  let shown = initialLength;
  let rate = LOWEST_RATE;
  let catchUpRate = 0;
  let gap = priorGapMs;
  let arrivedAt: number | undefined;
  let frameAt: number | undefined;

  return {
    get received() {
      return received;
    },

    /** Notes that the text has this length now. */
    receive(length: number, now: number): void {
      if (length <= received) return;
      if (arrivedAt === undefined) {
        arrivedAt = now;
      } else if (now - arrivedAt >= SHORTEST_GAP_MS) {
        const latest = now - arrivedAt;
        gap = gap === undefined || latest > gap ? latest : 0.6 * gap + NEW_GAP_WEIGHT * latest;
        arrivedAt = now;
        onGap?.(gap);
      }
      received = length;
      const backlog = received - shown;
      const expected = gap ?? Math.max(FIRST_GAP_MS, backlog / FIRST_GAP_CHARACTERS_PER_MS);
      const { least, most } = EXPECTED_GAP_MS;
      rate = Math.max(LOWEST_RATE, backlog / Math.min(most, Math.max(least, expected)));
      catchUpRate = 0;
    },

    /** How much is to be seen in the frame at this time. What is left when the stream has ended comes quickly. */
    advance(now: number, finishing: boolean): number {
      const step = frameAt === undefined ? 0 : now - frameAt;
      frameAt = now;
      if (step > STALL_MS) shown = received;
      const backlog = received - shown;
      if (finishing && backlog > 0 && catchUpRate === 0) catchUpRate = Math.max(rate, backlog / FINISH_MS);
      shown = Math.min(received, shown + (finishing ? catchUpRate : rate) * step);
      if (shown >= received) frameAt = undefined;
      return Math.floor(shown);
    },

    reset(length: number): void {
      received = shown = length;
      rate = LOWEST_RATE;
      catchUpRate = 0;
      frameAt = undefined;
    },
  };
}

/** How the newest stream of this window came, with which the next one begins. */
let lastGap: { ms: number; at: number } | undefined;

/** The part of a streamed text that is to be seen, and whether more of it is there already. */
export function useRevealPacer(
  source: Readonly<Ref<string>>,
  streaming: Readonly<Ref<boolean>>,
): { text: Readonly<Ref<string>>; revealing: Readonly<Ref<boolean>> } {
  const isStill =
    typeof requestAnimationFrame === "undefined" || matchMedia("(prefers-reduced-motion: reduce)").matches;
  if (isStill) return { text: source, revealing: ref(false) };

  const end = shallowRef(source.value.length);
  const pacer = createRevealPacer(source.value.length, {
    priorGapMs: lastGap && performance.now() - lastGap.at < MEMORY_MS ? lastGap.ms : undefined,
    onGap: (ms) => {
      lastGap = { ms, at: performance.now() };
    },
  });
  let active = streaming.value;
  let frame = 0;

  function draw(now: number): void {
    frame = 0;
    const text = source.value;
    const length = pacer.advance(now, !streaming.value);
    end.value = length >= text.length ? text.length : Math.max(end.value, safeCut(text, length));
    if (end.value < text.length) frame = requestAnimationFrame(draw);
    else if (!streaming.value) active = false;
  }

  // At once, so that no frame shows the new text whole.
  watch(
    source,
    (text, before) => {
      if ((active || streaming.value) && text.length > before.length && text.startsWith(before)) {
        active = true;
        pacer.receive(text.length, performance.now());
        frame ||= requestAnimationFrame(draw);
      } else {
        pacer.reset(text.length);
        end.value = text.length;
      }
    },
    { flush: "sync" },
  );
  watch(streaming, (isStreaming) => {
    if (isStreaming) active = true;
    else if (end.value >= source.value.length) active = false;
  });
  onScopeDispose(() => cancelAnimationFrame(frame));

  return {
    text: computed(() => (end.value >= source.value.length ? source.value : source.value.slice(0, end.value))),
    revealing: computed(() => end.value < source.value.length),
  };
}

/** What only goes on with the character before it. */
const CONTINUES = /[\udc00-\udfff]|\u200d|\p{M}/u;

/** The last place up to `length` that divides no character that is written in several units. */
function safeCut(text: string, length: number): number {
  let cut = length;
  while (cut > 0 && (CONTINUES.test(text[cut]!) || text[cut - 1] === "\u200d")) cut--;
  return cut;
}
