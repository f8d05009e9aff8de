import type { EnvironmentSummary } from "#ipc/environment.ts";
import type { Tone } from "#kit/tones.ts";
import { describeStatus } from "./process-status.ts";

export type SummaryPill = { key: string; label: string; tone: Tone };

/** How an environment stands where there is room for a few marks: its apps, or what goes before them. */
export function environmentSummaryPills(summary: EnvironmentSummary | null): SummaryPill[] {
  if (!summary) return [];
  if (summary.runtime === "starting") {
    return [{ key: "environment", label: "Environment starting…", tone: "active" }];
  }
  if (summary.workspaceContainer !== "running") return [];
  if (summary.runtime === "workspace") return [{ key: "workspace", label: "Workspace ready", tone: "neutral" }];
  return summary.apps.map(({ name, status }) => ({
    key: name,
    label: `${name} ${status}`,
    tone: describeStatus(status).statusVariant,
  }));
}
