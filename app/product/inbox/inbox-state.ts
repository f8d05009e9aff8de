import { ref, shallowRef } from "vue";
import type { LocalInbox, LocalNotification } from "#ipc/notifications.ts";
import { toast } from "#kit/toast.ts";
import { joinRefreshes } from "../shell/base/joined-refresh.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";

export type InboxService = {
  list(options: { limit: number }): Promise<LocalInbox>;
  markRead(target: { ids: readonly string[] } | { all: true }): Promise<unknown>;
  open(item: LocalNotification): Promise<unknown>;
};

const LIMIT = 150;

/** The person's inbox as its page shows it. */
export function useInbox(service: InboxService) {
  const inbox = shallowRef<LocalInbox>({ items: [], unreadCount: 0 });
  const loading = ref(true);
  /** Why the list could not be loaded. */
  const failure = shallowRef<unknown>(null);
  const marking = ref(false);
  let newest = 0;

  async function load({ asked = true } = {}): Promise<void> {
    const current = ++newest;
    loading.value = true;
    try {
      const loaded = await service.list({ limit: LIMIT });
      if (current !== newest) return;
      inbox.value = loaded;
      failure.value = null;
    } catch (error) {
      // Nobody who reads the list loses it to a look that they did not ask for.
      const isShown = asked || failure.value !== null || inbox.value.items.length === 0;
      if (current === newest && isShown) failure.value = error;
    } finally {
      if (current === newest) loading.value = false;
    }
  }
  void load();

  return {
    inbox,
    loading,
    failure,
    marking,
    load: () => load(),
    /** Call it when there may be something new. */
    follow: joinRefreshes(() => load({ asked: false })),
    async open(item: LocalNotification): Promise<void> {
      if (item.readAt === null) {
        const readAt = new Date().toISOString();
        inbox.value = {
          items: inbox.value.items.map((other) => (other.id === item.id ? { ...other, readAt } : other)),
          unreadCount: Math.max(0, inbox.value.unreadCount - 1),
        };
        service.markRead({ ids: [item.id] }).catch(() => {}); // the next load tells how it stands
      }
      await service.open(item);
    },
    async markAll(): Promise<void> {
      if (marking.value) return;
      marking.value = true;
      try {
        await service.markRead({ all: true });
        await load();
      } catch (error) {
        toast.error(failureMessage(error, "Could not mark notifications read."));
      } finally {
        marking.value = false;
      }
    },
  };
}
