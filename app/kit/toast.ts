import { type Component, markRaw } from "vue";
import { toast as stack } from "vue-sonner";
import ToastCard from "./toast-card.vue";
import type { Tone } from "./tones.ts";

export type ToastChoice = { label: string; onClick: (event: MouseEvent) => void };

type Ends = {
  /** The person or the program closed it, but not through one of its buttons. */
  onDismiss?: (() => void) | undefined;
  /** Its time ran out. */
  onAutoClose?: (() => void) | undefined;
};

export type ToastOptions = Ends & {
  /** Shown again under the same id, a toast changes in place. */
  id?: string | undefined;
  description?: string | Component | undefined;
  action?: ToastChoice | undefined;
  cancel?: ToastChoice | undefined;
  /** Milliseconds, or Infinity to stay until it is closed. */
  duration?: number | undefined;
  tone?: Tone | undefined;
  /** Something is under way: the mark moves. */
  live?: boolean | undefined;
};

/** What a toast's card draws. */
export type ToastContent = Omit<ToastOptions, "id" | keyof Ends> & { title: string; duration: number };
export type ToastEnd = "acted" | "expired" | "dismissed";

type CustomOptions = Ends & {
  id?: string | undefined;
  duration?: number | undefined;
  componentProps?: Record<string, unknown> | undefined;
};

const LIFETIME = 5_000;

/** The toasts on screen by id. The stack underneath can't show an id again while its last toast leaves. */
const shown = new Map<string, number>();
let count = 0;

function open(component: Component, id: string | undefined, options: Parameters<typeof stack.custom>[1]): string {
  const key = id ?? `toast-${count + 1}`;
  const entry = shown.get(key) ?? ++count;
  shown.set(key, entry);
  const gone = (after?: (toast: never) => void) => (toast: unknown) => {
    if (shown.get(key) === entry) shown.delete(key);
    after?.(toast as never);
  };
  stack.custom(markRaw(component), {
    ...options,
    id: entry,
    onDismiss: gone(options?.onDismiss),
    onAutoClose: gone(options?.onAutoClose),
  });
  return key;
}

function show(title: string, { id, duration = LIFETIME, onDismiss, onAutoClose, ...rest }: ToastOptions = {}): string {
  const content: ToastContent = { ...rest, title, duration };
  let end: ToastEnd = "dismissed";
  // The card counts its own time: the stack would keep the duration with which an id was first shown.
  return open(ToastCard, id, {
    duration: Number.POSITIVE_INFINITY,
    componentProps: {
      content,
      onEnd: (how: ToastEnd) => {
        end = how;
      },
    },
    onDismiss: () => {
      if (end === "expired") onAutoClose?.();
      if (end === "dismissed") onDismiss?.();
    },
  });
}

/** Short notes at the corner of the window. Each call answers the toast's id. */
export const toast = {
  show,
  success: (title: string, options?: ToastOptions) => show(title, { tone: "success", ...options }),
  info: show,
  warning: (title: string, options?: ToastOptions) => show(title, { tone: "attention", ...options }),
  error: (title: string, options?: ToastOptions) => show(title, { tone: "danger", ...options }),
  /** A component of one's own: it is told `isPaused` and closes itself by emitting `closeToast`. */
  custom: (component: Component, { id, ...options }: CustomOptions = {}) =>
    open(component, id, { duration: LIFETIME, ...options } as Parameters<typeof stack.custom>[1]),
  dismiss(id: string): void {
    const entry = shown.get(id);
    if (entry === undefined) return;
    // It leaves later, in a hidden window much later: what is shown under the id until then is another toast.
    shown.delete(id);
    stack.dismiss(entry);
  },
};
