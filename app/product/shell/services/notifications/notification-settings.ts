import { readonly, ref } from "vue";
import type { NotificationSettings } from "#ipc/notifications.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

/** Whether this Mac shows notifications, and whether they stay on screen until the person acts. */
export function createNotificationSettings(bridge: WindowBridge) {
  const unread = ref(false);
  const supported = ref(false);
  const subscribed = ref(false);
  const busy = ref(false);
  const error = ref<string | null>(null);
  const sticky = ref(true);
  let confirmedSticky = sticky.value;

  function apply(settings: NotificationSettings): void {
    unread.value = false;
    supported.value = settings.supported;
    subscribed.value = settings.enabled;
    sticky.value = settings.sticky;
    confirmedSticky = settings.sticky;
  }

  async function patch(change: { enabled: boolean } | { sticky: boolean }): Promise<void> {
    apply(await callOperation(bridge, "notifications.settings.patch", change));
  }

  return {
    device: {
      isDesktop: true,
      configured: true,
      permission: "default",
      /** The settings could not be read: what stands here says nothing of them. */
      unread: readonly(unread),
      supported: readonly(supported),
      subscribed: readonly(subscribed),
      busy: readonly(busy),
      error: readonly(error),
      async refresh(): Promise<void> {
        try {
          apply(await callOperation(bridge, "notifications.settings.get"));
        } catch {
          unread.value = true;
          supported.value = false; // nothing can be chosen before the settings are known
        }
      },
      /** Tells whether notifications will be shown from now on; if not, `error` says why. */
      async enable(): Promise<boolean> {
        busy.value = true;
        error.value = null;
        try {
          await patch({ enabled: true });
          // The choice is stored even where the system shows no notifications.
          if (!supported.value) error.value = "Notifications are not available on this device.";
          return supported.value && subscribed.value;
        } catch (failure) {
          error.value = (failure instanceof Error && failure.message) || "Failed to enable notifications.";
          return false;
        } finally {
          busy.value = false;
        }
      },
      async disable(): Promise<void> {
        busy.value = true;
        try {
          await patch({ enabled: false });
        } finally {
          busy.value = false;
        }
      },
    },

    sticky: {
      sticky: readonly(sticky),
      /** The choice is for this Mac alone. */
      everyDevice: false,
      async setSticky(value: boolean): Promise<void> {
        sticky.value = value;
        try {
          await patch({ sticky: value });
        } catch {
          sticky.value = confirmedSticky; // the switch going back tells the person
        }
      },
    },
  };
}
