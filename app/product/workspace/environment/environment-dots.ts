import { watchEffect } from "vue";
import type { SummaryPill } from "../../shell/services/environment/environment-summary-pills.ts";
import { useProductServices } from "../../shell/services/host/product-services.ts";
import { useSandboxSource } from "../sandbox-source.ts";
import type { ThreadWorkspace } from "../thread-workspace.ts";

/** Marks the Environment tool where it is only named with how the apps stand. */
export function showEnvironmentDots({ threadId, pane, activity, toolStates }: ThreadWorkspace): void {
  const capability = useProductServices().capabilities.use("workspace.environment", { kind: "thread", threadId });
  if (!capability.supported) return;
  const { source } = useSandboxSource<readonly SummaryPill[]>({
    first: [],
    read: (options) => capability.service.summary(threadId, options),
    failed: () => [],
    isStarting: (pills) => pills.some(({ tone }) => tone === "active"),
    active: () => pane.visible.value,
    version: activity.version,
  });
  watchEffect(() => {
    // That a project has no apps is nothing to point at.
    const isWorthAMark = source.value.some(({ tone }) => tone !== "neutral");
    toolStates.set("environment", { dots: isWorthAMark ? source.value : [] });
  });
}
