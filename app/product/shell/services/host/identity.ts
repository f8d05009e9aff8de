import { computed, ref } from "vue";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

/** Who uses this window. Drafts and other things that a window keeps for a person are kept under the scope key. */
export function createIdentity(bridge: WindowBridge) {
  const facts = ref<{ installationId: string; viewerName: string; platform: string; appVersion: string } | null>(null);
  return {
    facts,
    scopeKey: computed(() => facts.value?.installationId ?? null),
    ready: computed(() => facts.value !== null),
    async refresh(): Promise<void> {
      facts.value = await callOperation(bridge, "app.bootstrap");
    },
  };
}
