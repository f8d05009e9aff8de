import type { Router } from "vue-router";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { wasSetupLeft } from "./setup/left-setup.ts";
import { callOperation } from "./shell/base/call-operation.ts";

/** Whoever has no project yet has not begun to work here, unless they have left the set-up before. */
export async function isFirstRun(bridge: Pick<WindowBridge, "invoke">): Promise<boolean> {
  return !wasSetupLeft() && (await callOperation(bridge, "projects.list")).length === 0;
}

/**
 * Leads the first run to the AI set-up. The page that the window opens with shows at once, and gives way when the answer
 * comes while the person is still there.
 */
export function leadFirstRun(router: Router, firstRun: () => Promise<boolean>): void {
  const remove = router.beforeEach((to) => {
    remove();
    if (to.name !== "ai-setup") void lead(to.fullPath);
  });

  async function lead(from: string): Promise<void> {
    const isFirst = await firstRun().catch(() => false); // without an answer the window stays where it is
    await router.isReady();
    if (isFirst && router.currentRoute.value.fullPath === from) await router.replace({ name: "ai-setup" });
  }
}
