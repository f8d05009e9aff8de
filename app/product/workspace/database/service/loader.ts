import { onScopeDispose, type Ref, shallowRef } from "vue";
import type { DbBrowserProblem } from "#shared/db-browser/types.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";

/** A sandbox that is waking is asked again after this long. */
const REVIVE_MS = 2_000;

export type LoadState =
  | { readonly status: "idle" | "loading" | "ok" }
  | { readonly status: "error"; readonly message: string }
  | DbBrowserProblem;

const IDLE: LoadState = { status: "idle" };

type LoaderOptions<Request, Answer extends { status: string }> = {
  /** What to ask; null when something that it needs is missing. */
  request(): Request | null;
  send(request: Request): Promise<Answer | DbBrowserProblem>;
  store(answer: Answer): void;
  /** Nothing is selected that could be loaded. Without it, what was read before stays. */
  clear?(): void;
  /** What a failure without a message is called. */
  failed: string;
};

export type Loader = {
  readonly state: Readonly<Ref<LoadState>>;
  /** Silent: what is shown stays as it is until the answer is there. */
  load(options?: { silent?: boolean | undefined }): Promise<void>;
};

/** Asks for one thing. Only the answer to the latest question counts, and a sandbox that is waking is asked again. */
export function useLoader<Request, Answer extends { status: "ok" }>(options: LoaderOptions<Request, Answer>): Loader {
  const state = shallowRef<LoadState>(IDLE);
  let latest = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOver = false;
  onScopeDispose(() => {
    isOver = true;
    latest++;
    clearTimeout(timer);
  });

  async function load({ silent = false }: { silent?: boolean | undefined } = {}): Promise<void> {
    if (isOver) return;
    clearTimeout(timer);
    const mine = ++latest;
    const request = options.request();
    if (request === null) {
      if (!options.clear) return;
      options.clear();
      state.value = IDLE;
      return;
    }
    if (!silent) state.value = { status: "loading" };
    try {
      const answer = await options.send(request);
      if (mine !== latest) return;
      if (answer.status === "ok") {
        state.value = { status: "ok" };
        options.store(answer as Answer);
        return;
      }
      state.value = answer as DbBrowserProblem;
      if (answer.status === "reviving") timer = setTimeout(() => load({ silent: true }), REVIVE_MS);
    } catch (error) {
      if (mine === latest) state.value = { status: "error", message: failureMessage(error, options.failed) };
    }
  }
  return { state, load };
}
