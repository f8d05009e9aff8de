import { type Ref, watch } from "vue";

/** What a large folder holds takes a while to read: between two reads lie so many times as long, and this at least. */
const REST_FACTOR = 4;
/** The agents need the machine more than who watches them. */
const REST_FACTOR_AT_WORK = 14;
const LEAST_REST_MS = 300;
/** Files also change without an agent's word. So often is asked whether one did. */
const POLL_MS = 10_000;

type FollowOptions = {
  /** Never fails. A look is only to find what nobody told. */
  refresh: (isLook: boolean) => Promise<void>;
  /** Whatever it is, it changes when something may have changed. */
  version: Readonly<Ref<unknown>>;
  watched: Readonly<Ref<boolean>>;
  /** An agent is at work. */
  isWorking: Readonly<Ref<boolean>>;
};

/**
 * Reads again whenever something may have changed and when the tool comes into view, but never without a pause: the agents
 * need the machine too.
 */
export function followChanges({ refresh, version, watched, isWorking }: FollowOptions) {
  let isDue = true;
  let isLookDue = false;
  let isRunning = false;
  let isOver = false;
  let last = { took: 0, endedAt: Number.NEGATIVE_INFINITY };
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function run(): Promise<void> {
    clearTimeout(timer);
    const isLook = !isDue;
    isDue = false;
    isLookDue = false;
    isRunning = true;
    const started = performance.now();
    await refresh(isLook);
    const endedAt = performance.now();
    last = { took: endedAt - started, endedAt };
    isRunning = false;
    plan();
  }
  function plan(): void {
    clearTimeout(timer);
    if (isRunning || isOver || !watched.value) return;
    const factor = isWorking.value ? REST_FACTOR_AT_WORK : REST_FACTOR;
    const rest = Math.max(0, last.endedAt + Math.max(LEAST_REST_MS, factor * last.took) - performance.now());
    timer = setTimeout(run, isDue || isLookDue ? rest : Math.max(rest, POLL_MS));
  }

  watch(version, () => {
    isDue = true;
    plan();
  });
  watch(watched, (now) => {
    isLookDue ||= now;
    plan();
  });
  watch(isWorking, plan, { immediate: true });
  return {
    /** At once, because the person asks for it. */
    refresh() {
      isDue = true;
      return run();
    },
    stop() {
      isOver = true;
      clearTimeout(timer);
    },
  };
}
