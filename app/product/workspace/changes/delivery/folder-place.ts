import type { ApplyCounts } from "#ipc/workspace.ts";
import type { Tone } from "#kit/tones.ts";
import { counted } from "../../../shell/base/figure-texts.ts";

/** How much of a thread's work a folder without Git has. Null when there is none. */
export function folderPlace(counts: ApplyCounts): { tone: Tone; text: string } | null {
  const { alreadyApplied, clean, conflict, unchecked, unverified } = counts;
  // What did not fit into the plan may hold anything.
  const more = unchecked > 0 ? ", maybe more" : "";
  if (clean + unchecked > 0) return { tone: "attention", text: `${counted(clean, "file")} not applied yet${more}` };
  if (conflict > 0) return { tone: "danger", text: `${counted(conflict, "file")} changed there too` };
  if (unverified > 0) return { tone: "attention", text: `${counted(unverified, "file")} could not be compared` };
  return alreadyApplied > 0 ? { tone: "success", text: "Has all of it" } : null;
}
