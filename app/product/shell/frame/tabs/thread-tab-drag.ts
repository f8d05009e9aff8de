import { useEventListener, useTimeoutFn } from "@vueuse/core";
import { computed, onScopeDispose, readonly, ref } from "vue";
import { z } from "zod";
import type { ThreadTabs } from "./thread-tabs.ts";

const DRAG_TYPE = "application/x-tarn-thread-tab";
const MOVES_CHANNEL = "tarn-local:thread-tab-moves";
/** How long after a drag another window may still say that it took the tab. */
const PENDING_MS = 5_000;
/** A drag that left the window says nothing more; one over it never pauses this long. */
const INCOMING_MS = 350;

const payloadSchema = z.object({ threadId: z.string(), token: z.string() });
/** A drag's data can't be read before the drop, so its window announces the thread. */
const draggingSchema = z.object({ dragging: z.object({ threadId: z.string() }) });
const takenSchema = z.object({ taken: z.string() });

/** A tab of this window that is being dragged. */
type Drag = {
  threadId: string;
  token: string;
  /** It was dropped in this same window. */
  dropped: boolean;
  /** Another window said that it took the tab. */
  takenElsewhere: boolean;
};

export type TabDragOptions = {
  prepare(): void;
  dragStarted(threadId: string, detachable: boolean): void;
  /** Whether the thread stays in the window that was torn off. */
  dragEnded(accepted: boolean): Promise<boolean>;
  /** Whether the tab may go from here, now that another window shows its thread. */
  mayLeave(threadId: string): Promise<boolean>;
  /** The channel between the application's windows; null for none. */
  moves?: BroadcastChannel | null;
};

export type ThreadTabDrag = ReturnType<typeof useThreadTabDrag>;

/** Carries a thread tab within the window, to another one, or out into a window of its own. */
export function useThreadTabDrag(
  tabs: Pick<ThreadTabs, "selection" | "close" | "insert">,
  { prepare, dragStarted, dragEnded, mayLeave, moves = openMoves() }: TabDragOptions,
) {
  const local = ref<string | null>(null);
  const incoming = ref(false);
  const announced = ref<string | null>(null);
  const pending = new Map<string, string>();
  let drag: Drag | null = null;

  async function leave(threadId: string): Promise<void> {
    if (await mayLeave(threadId)) tabs.close(threadId);
  }

  const { start: awaitMore, stop: awaitNone } = useTimeoutFn(() => (incoming.value = false), INCOMING_MS, {
    immediate: false,
  });
  onScopeDispose(() => moves?.close());

  moves?.addEventListener("message", ({ data }) => {
    const dragging = draggingSchema.safeParse(data);
    if (dragging.success) announced.value = dragging.data.dragging.threadId;
    const taken = takenSchema.safeParse(data);
    if (!taken.success) return;
    const token = taken.data.taken;
    if (drag?.token === token) drag.takenElsewhere = true;
    else if (pending.has(token)) {
      void leave(pending.get(token)!);
      pending.delete(token);
    }
  });

  const carriesTab = (event: DragEvent) => event.dataTransfer?.types.includes(DRAG_TYPE) ?? false;

  function accept(event: DragEvent): boolean {
    if (!event.dataTransfer || !carriesTab(event)) return false;
    event.preventDefault();
    event.dataTransfer.dropEffect = "move";
    return true;
  }

  function take(event: DragEvent): { threadId: string; fromHere: boolean } | null {
    if (!event.dataTransfer || !carriesTab(event)) return null;
    event.preventDefault();
    awaitNone();
    incoming.value = false;
    const payload = readPayload(event.dataTransfer.getData(DRAG_TYPE));
    if (!payload) return null;
    const { threadId, token } = payload;
    if (drag?.token === token) {
      drag.dropped = true;
      return { threadId, fromHere: true };
    }
    moves?.postMessage({ taken: token });
    return { threadId, fromHere: false };
  }

  function over(event: DragEvent): void {
    if (drag || !carriesTab(event)) return;
    incoming.value = true;
    awaitMore();
    if (event.type === "dragover") accept(event);
  }
  useEventListener(window, ["dragenter", "dragover"], over, { capture: true });
  useEventListener(window, "drop", (event: DragEvent) => {
    if (event.defaultPrevented || drag) return;
    const taken = take(event);
    if (taken) tabs.insert(taken.threadId, tabs.selection.value.tabs.length);
  });

  return {
    /** The thread of this window that is being dragged. */
    local: readonly(local),
    /** A tab of another window is over this one. */
    incoming: readonly(incoming),
    active: computed(() => local.value !== null || incoming.value),
    dragged: computed(() => local.value ?? (incoming.value ? announced.value : null)),
    isLocal: () => drag !== null,

    /** The pointer reached the tabs, and may drag one out. */
    prepare(): void {
      if (tabs.selection.value.tabs.length > 1) prepare();
    },

    start(data: DataTransfer, threadId: string): void {
      const started: Drag = { threadId, token: crypto.randomUUID(), dropped: false, takenElsewhere: false };
      drag = started;
      data.effectAllowed = "move";
      data.setData(DRAG_TYPE, JSON.stringify({ threadId, token: started.token }));
      moves?.postMessage({ dragging: { threadId } });
      const ids = tabs.selection.value.tabs;
      dragStarted(threadId, ids.length > 1 && ids.includes(threadId));
      // A page that changes while the drag begins makes Chromium give it up.
      setTimeout(() => {
        if (drag === started) local.value = threadId;
      });
    },

    async end(event?: DragEvent): Promise<void> {
      const ended = drag;
      drag = null;
      local.value = null;
      if (!ended) return;
      const { threadId, token, dropped, takenElsewhere } = ended;
      const effect = event?.type === "dragend" ? event.dataTransfer?.dropEffect : undefined;
      const detached = dragEnded(dropped || takenElsewhere || (effect !== undefined && effect !== "none"));
      if (dropped) return;
      if (takenElsewhere) return leave(threadId);
      pending.set(token, threadId);
      setTimeout(() => pending.delete(token), PENDING_MS);
      if (!(await detached)) return;
      pending.delete(token);
      await leave(threadId);
    },

    /** Claims a drag that is over an element, when it carries a tab. */
    accept,
    /** Takes a dropped tab. */
    take,
  };
}

/** Without a channel a tab still moves within its window, and out into one of its own. */
function openMoves(): BroadcastChannel | null {
  try {
    return new BroadcastChannel(MOVES_CHANNEL);
  } catch {
    return null;
  }
}

function readPayload(text: string): z.infer<typeof payloadSchema> | null {
  try {
    return payloadSchema.safeParse(JSON.parse(text)).data ?? null;
  } catch {
    return null;
  }
}
