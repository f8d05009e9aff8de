import { computed, onScopeDispose, type Ref, ref, shallowRef, watch } from "vue";
import type {
  WorkerControlInput,
  WorkerControlReceipt,
  WorkerMessageReceipt,
} from "#shared/worker-management/worker-controls.ts";
import type { WorkerPhase } from "#shared/worker-management/worker-snapshot.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";

/** A control that the person sent to a worker, and how far it got. */
export type ControlEntry = {
  control: WorkerControlInput;
  receipt: WorkerControlReceipt | null;
  sending?: boolean;
  error?: string;
};

type WorkersService = {
  send(runId: string, control: WorkerControlInput): Promise<{ receipt: WorkerControlReceipt | null }>;
  list(runId: string): Promise<{ control: WorkerControlInput; receipt: WorkerControlReceipt | null }[]>;
};

type WorkerControlsOptions = {
  service: WorkersService | undefined;
  active: Readonly<Ref<boolean>>;
  runId: Readonly<Ref<string>>;
  /** What the run's events say of controls: newer than any answer. */
  receipts: Readonly<Ref<ReadonlyMap<string, WorkerControlReceipt>>>;
  /** What was sent has arrived, which may show only later: when the answer was lost, or the page with it. */
  onArrived(control: WorkerControlInput): void;
};

const POLL_MS = 1_500;

/** Whether nobody knows yet that a control has arrived. */
export const isUnconfirmed = ({ sending, error }: ControlEntry): boolean => sending === true || error !== undefined;

/** Sends the person's controls to the workers of a run, and follows what becomes of them. */
export function useWorkerControls({ service, active, runId, receipts, onArrived }: WorkerControlsOptions) {
  const known = shallowRef<ReadonlyMap<string, ControlEntry>>(new Map());
  const loadError = ref<string | null>(null);
  let generation = 0;
  let again: ReturnType<typeof setTimeout> | undefined;

  const put = (entry: ControlEntry) => {
    known.value = new Map(known.value).set(entry.control.id, entry);
  };

  async function poll(current: number): Promise<void> {
    try {
      const listed = await service!.list(runId.value);
      if (current !== generation) return;
      const next = new Map(known.value);
      for (const entry of listed) {
        const before = next.get(entry.control.id);
        if (!before || isUnconfirmed(before)) onArrived(entry.control);
        next.set(entry.control.id, entry);
      }
      known.value = next;
      loadError.value = null;
    } catch (error) {
      if (current !== generation) return;
      loadError.value = failureMessage(error, "Control receipts are unavailable.");
    }
    again = setTimeout(() => void poll(current), POLL_MS);
  }

  watch(
    [runId, active],
    ([id, isActive], [before]) => {
      clearTimeout(again);
      generation++;
      loadError.value = null;
      if (id !== before) known.value = new Map();
      if (isActive && service) void poll(generation);
    },
    { immediate: true },
  );
  onScopeDispose(() => {
    generation++;
    clearTimeout(again);
  });

  return {
    entries: computed(() =>
      [...known.value.values()].map((entry) => ({
        ...entry,
        receipt: receipts.value.get(entry.control.id) ?? entry.receipt,
      })),
    ),
    loadError,
    /** Sent again, a control keeps its id, and the worker takes it once. */
    async send(control: WorkerControlInput): Promise<void> {
      if (!service) return;
      const id = runId.value;
      put({ control, receipt: null, sending: true });
      try {
        const { receipt } = await service.send(id, control);
        if (runId.value === id) put({ control, receipt });
        onArrived(control);
      } catch (error) {
        const reason = failureMessage(error, "Could not send this control.");
        if (runId.value === id) put({ control, receipt: null, error: reason });
      }
    },
  };
}

export const deliveries: Record<WorkerMessageReceipt["delivery"], string> = {
  queued: "Queued for next step",
  included: "Received at next step",
  reply: "Checkpoint reply delivered",
  undelivered: "Not delivered — worker finished",
};
const statuses: Record<WorkerControlReceipt["status"], string> = {
  queued: "Queued for next step",
  reply: "Checkpoint reply delivered",
  "pause-requested": "Pause requested — waiting for step boundary",
  resumed: "Resume delivered",
  "cancel-requested": "Stop requested",
  rejected: "Rejected",
};

/**
 * How far a control got; of a message, the worker's own receipt says the most. `phase` is that of the worker by now: no
 * receipt tells what became of a pause.
 */
export function controlReceiptText(
  { error, sending, receipt }: ControlEntry,
  message?: WorkerMessageReceipt,
  phase: WorkerPhase = "pausing",
): string {
  if (message) return deliveries[message.delivery];
  if (error !== undefined) return "Send failed — retry uses the same request";
  if (sending) return "Sending…";
  if (receipt?.status === "pause-requested" && phase !== "pausing")
    return phase === "paused" ? "Paused" : "No longer paused";
  return receipt ? statuses[receipt.status] : "Saved — waiting for worker receipt";
}
