import { type Ref, watch } from "vue";

/** What a large folder holds takes a while to read: it is read a fifth of the time at most, and no sooner than this. */
const REST_FACTOR = 4;
const LEAST_REST_MS = 300;
/** Files also change without an agent's word. So often is asked whether one did. */
const POLL_MS = 10_000;

type FollowOptions = {
  /** Never fails. A look is only to find what nobody told. */
  refresh: (isLook: boolean) => Promise<void>;
  /** Whatever it is, it changes when something may have changed. */
  version: Readonly<Ref<unknown>>;
  watched: Readonly<Ref<boolean>>;
};

/** Reads again whenever something may have changed, but never without a pause: the agents need the machine too. */
export function followChanges({ refresh, version, watched }: FollowOptions) {
  let isDue = true;
  let isRunning = false;
  let isOver = false;
  let restsUntil = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function run(): Promise<void> {
    clearTimeout(timer);
    const isLook = !isDue;
    isDue = false;
    isRunning = true;
    const started = performance.now();
    await refresh(isLook);
    const took = performance.now() - started;
    isRunning = false;
    restsUntil = performance.now() + Math.max(LEAST_REST_MS, REST_FACTOR * took);
    plan();
  }
  function plan(): void {
    clearTimeout(timer);
    if (isRunning || isOver || !watched.value) return;
    const rest = Math.max(0, restsUntil - performance.now());
    timer = setTimeout(run, isDue ? rest : Math.max(rest, POLL_MS));
  }

  watch(version, () => {
    isDue = true;
    plan();
  });
  watch(watched, plan, { immediate: true });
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
