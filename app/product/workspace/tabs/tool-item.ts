import type { IconName } from "#kit/icons.ts";
import type { Tone } from "#kit/tones.ts";
import type { WorkspaceSurface } from "../tools.ts";

/** What a tool shows of itself on its tab, in the rail and in the menu of tools. */
export type ToolState = {
  status?: { kind: string; tone: Tone } | undefined;
  count?: number | undefined;
  /** Of the changes, as far as they were read. */
  lines?: { additions: number; deletions: number } | undefined;
  /** One for each part, such as the apps of an environment. */
  dots?: readonly { key: string; tone: Tone; label: string }[] | undefined;
  liveWhenOpen?: boolean | undefined;
  attention?: { id: string; label: string } | undefined;
};

export type ToolItem = ToolState & { surface: WorkspaceSurface; label: string; icon: IconName };

export const dotsLabel = (dots: NonNullable<ToolState["dots"]>): string => dots.map(({ label }) => label).join(", ");

/** Of several parts the one counts that needs the person most. */
const URGENCY: readonly Tone[] = ["danger", "attention", "active", "review", "research", "success", "neutral"];
export const summedTone = (dots: NonNullable<ToolState["dots"]>): Tone =>
  URGENCY.find((tone) => dots.some((dot) => dot.tone === tone)) ?? "neutral";
