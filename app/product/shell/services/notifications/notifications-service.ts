import { readonly, ref } from "vue";
import type { LocalNotification } from "#ipc/notifications.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { threadIdOfSubject, topicIdOfSubject } from "#shared/notifications/subjects.ts";
import { callOperation } from "../../base/call-operation.ts";
import { joinRefreshes } from "../../base/joined-refresh.ts";
import type { Destination } from "../../base/navigation/destinations.ts";
import type { Navigation } from "../../base/navigation/navigation.ts";

type NotificationsOptions = {
  navigation: Pick<Navigation, "navigate" | "resolveAppPath">;
  openHref?: (href: string) => void;
};
type ListOptions = { limit?: number | undefined; signal?: AbortSignal | undefined };

export type NotificationsService = ReturnType<typeof createNotificationsService>;

/** The person's inbox: what happened in their threads and forum topics while they looked elsewhere. */
export function createNotificationsService(
  bridge: WindowBridge,
  { navigation, openHref = (href) => window.location.assign(href) }: NotificationsOptions,
) {
  const unreadCount = ref(0);
  const inbox: Destination = { kind: "feature", id: "notifications" };
  const refreshUnread = joinRefreshes(async () => {
    const reply = await callOperation(bridge, "notifications.unreadCount").catch(() => null);
    unreadCount.value = reply?.count ?? 0;
  });

  return {
    inbox,
    unreadCount: readonly(unreadCount),
    /** Never fails: a count that cannot be read shows as none. */
    refreshUnread,

    list: ({ limit = 40, signal }: ListOptions = {}) =>
      callOperation(bridge, "notifications.list", { limit }, { signal }),
    /** Answers how many were unread. */
    async markRead(target: { ids: readonly string[] } | { all: true }): Promise<number> {
      const request = "ids" in target ? { ids: [...target.ids] } : { all: true as const };
      const { marked } = await callOperation(bridge, "notifications.markRead", request);
      void refreshUnread();
      return marked;
    },
    /** Goes to what the notification is about. */
    async open({ subject, anchor }: Pick<LocalNotification, "subject" | "anchor">): Promise<void> {
      const threadId = threadIdOfSubject(subject);
      if (threadId) await navigation.navigate({ kind: "thread", threadId });
      const topicId = topicIdOfSubject(subject);
      if (topicId) openHref(navigation.resolveAppPath(`/app/forum/${topicId}${anchor ? `#${anchor}` : ""}`));
    },

    /** Says whether the person has the subject in front of them; answers how many notifications that marked read. */
    setViewing: async (subject: string, viewing: boolean): Promise<number> =>
      (await callOperation(bridge, "notifications.setViewing", { subject, viewing })).marked,
    /** The subjects that the person has in front of them on other devices: this one knows of none. */
    viewingSubjects: async (): Promise<string[]> => [],
  };
}
