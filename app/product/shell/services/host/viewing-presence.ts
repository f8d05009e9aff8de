import { useDocumentVisibility, useEventListener } from "@vueuse/core";
import { computed, type MaybeRefOrGetter, type Ref, toValue, watch } from "vue";
import type { Capability } from "../capabilities/registry.ts";
import type { NotificationsService } from "../notifications/notifications-service.ts";
import { useProductServices } from "./product-services.ts";
import { useWindowFocus } from "./window-focus.ts";

/** The controller forgets a subject that was not reported for 30 seconds. */
const HEARTBEAT_MS = 10_000;

type Subject = MaybeRefOrGetter<string | null>;

type ViewingPresenceOptions = {
  /** Answers how many notifications were marked read. */
  report(subject: string, viewing: boolean): Promise<number>;
  onMarked?: () => void;
  visibility?: Readonly<Ref<DocumentVisibilityState>>;
  focused?: Readonly<Ref<boolean>>;
  page?: EventTarget;
};

/** Reports the subject for as long as the person has it in front of them. */
export function reportViewingPresence(
  subject: Subject,
  {
    report,
    onMarked,
    visibility = useDocumentVisibility(),
    focused = useWindowFocus(),
    page = window,
  }: ViewingPresenceOptions,
): void {
  const viewed = computed(() => (visibility.value === "visible" && focused.value ? toValue(subject) : null));

  async function tell(subject: string, viewing: boolean): Promise<void> {
    // A lost report is made good by the next one, or by the controller's own forgetting.
    const marked = await report(subject, viewing).catch(() => 0);
    if (marked) onMarked?.();
  }

  const presence = watch(
    viewed,
    (subject, _before, onCleanup) => {
      if (!subject) return;
      void tell(subject, true);
      const heartbeat = setInterval(() => void tell(subject, true), HEARTBEAT_MS);
      onCleanup(() => {
        clearInterval(heartbeat);
        void tell(subject, false);
      });
    },
    { immediate: true },
  );
  useEventListener(page, "pagehide", () => presence.stop());
}

/** Keeps alerts about what the calling page shows from being unread while the person looks at it. */
export function useViewedSubject(subject: Subject): void {
  const notifications: Capability<NotificationsService> = useProductServices().capabilities.use("shell.notifications", {
    kind: "app",
  });
  if (!notifications.supported) return;
  const { setViewing, refreshUnread } = notifications.service;
  reportViewingPresence(subject, { report: setViewing, onMarked: refreshUnread });
}
