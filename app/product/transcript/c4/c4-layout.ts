/*
 * Sends a growing source to a worker and publishes the views or the error that come back. `ask`
 * records the newest request, `schedule` delays it, `run` posts it, and `take` handles the reply
 * and schedules again if a newer request came meanwhile. Failures found here go through `fail`
 * into `take` as well, so both ends of a request settle the same state. At most one request is
 * `running`, and replies carry no revision, so they are matched to it by that alone.
 */
import { onScopeDispose, type Ref, ref, shallowRef, watch } from "vue";
import type { C4Diagram, C4Ready, C4Reply, C4Request } from "./c4-diagram.ts";
import { C4_LIMITS, C4_TEXTS } from "./c4-limits.ts";

const PARTIAL_WAIT_MS = 350;
const NEXT_WAIT_MS = 100;
const MOST_MS = 30_000;
/** A busy machine takes its time to load what lays models out, which says nothing of the model. */
const LOADING_MS = 180_000;

/** What a layout needs of a worker. */
export type LayoutWorker = Pick<Worker, "postMessage" | "terminate" | "onmessage" | "onerror">;

export const createC4Worker = (): LayoutWorker =>
  new Worker(new URL("./c4-worker.ts", import.meta.url), { type: "module" });

type LayoutOptions = {
  source: Readonly<Ref<string>>;
  /** More of the source is on its way: then a mistake is no mistake yet. */
  partial: Readonly<Ref<boolean>>;
  createWorker?: () => LayoutWorker;
};

/** Keeps a model laid out while its source grows: one request at a time, and always for the newest source. */
export function useC4Layout({ source, partial, createWorker = createC4Worker }: LayoutOptions) {
  const views = shallowRef<readonly C4Diagram[]>([]);
  const pending = ref(true);
  const error = ref("");
  let worker: LayoutWorker | null = null;
  let revision = 0;
  let latest: C4Request | null = null;
  let running: C4Request | null = null;
  let isReady = false;
  let scheduled: ReturnType<typeof setTimeout> | undefined;
  let timeout: ReturnType<typeof setTimeout> | undefined;

  function stopWorker(): void {
    clearTimeout(timeout);
    worker?.terminate();
    worker = null;
    running = null;
    isReady = false;
  }

  function limitTime(): void {
    // Called when a request is posted and again when the worker reports ready, so loading time is
    // not charged to the model.
    clearTimeout(timeout);
    const [ms, message] = isReady ? [MOST_MS, C4_TEXTS.tooSlow] : [LOADING_MS, C4_TEXTS.broken];
    timeout = setTimeout(() => fail(message), ms);
  }

  function schedule(wait: number): void {
    // A waiting timer is kept, not pushed back: a source that grows every 50 ms is still sent
    // after 350. A wait of 0 replaces it.
    if (wait > 0 && scheduled !== undefined) return;
    clearTimeout(scheduled);
    scheduled = setTimeout(run, wait);
  }

  function run(): void {
    scheduled = undefined;
    // Nothing is lost by leaving here, since `take` schedules `latest` once the running request is
    // answered.
    if (running || !latest) return;
    const request = latest;
    // Set before the length check, because `fail` needs a running request to settle.
    running = request;
    if (request.source.length > C4_LIMITS.characters) return fail(C4_TEXTS.tooLarge);
    try {
      worker ??= started();
      worker.postMessage(request);
      limitTime();
    } catch {
      fail(C4_TEXTS.broken);
    }
  }

  function started(): LayoutWorker {
    const made = createWorker();
    // One that was stopped may still have an answer under way.
    made.onmessage = ({ data }: MessageEvent<C4Reply | C4Ready>) => {
      if (made !== worker) return;
      if (!("isReady" in data)) return take(data);
      isReady = true;
      if (running) limitTime();
    };
    made.onerror = () => void (made === worker && fail(C4_TEXTS.broken));
    return made;
  }

  function fail(message: string): void {
    const request = running;
    stopWorker();
    // `stopWorker` has cleared it, and `take` ignores a reply without a running request.
    running = request;
    take({ error: message });
  }

  function take(reply: C4Reply): void {
    const request = running;
    if (!request) return;
    clearTimeout(timeout);
    running = null;
    const isNewest = request.revision === latest?.revision;
    if ("views" in reply) {
      views.value = reply.views;
      error.value = "";
    } else if (!request.partial) {
      views.value = [];
      error.value = reply.error;
    }
    // An answer to revision 3 leaves this true when 5 is the latest. An unfinished source without
    // views is still pending too, as its error is not shown.
    pending.value = !isNewest || (views.value.length === 0 && request.partial);
    // A complete source needs no further layouts, so its worker is let go; a partial one keeps it
    // for the next request.
    if (!request.partial) stopWorker();
    if (!isNewest && latest) schedule(latest.partial ? NEXT_WAIT_MS : 0);
  }

  function ask(isExtension: boolean): void {
    // A source that was replaced, or a retry, makes the running layout worthless. One that only
    // grew keeps its worker and the views on show.
    if (!isExtension) {
      stopWorker();
      views.value = [];
    }
    error.value = "";
    pending.value = true;
    latest = { source: source.value, partial: partial.value, revision: ++revision };
    schedule(partial.value ? PARTIAL_WAIT_MS : 0);
  }

  // On the immediate first call there is no earlier text, so it counts as a new source.
  watch([source, partial], ([text], [before]) => ask(before !== undefined && text.startsWith(before)), {
    immediate: true,
  });
  onScopeDispose(() => {
    clearTimeout(scheduled);
    stopWorker();
  });
  return { views, pending, error, retry: () => ask(false) };
}
