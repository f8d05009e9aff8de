/*
 * Reduces a finished call to the few words at the end of its line, such as a test tally, a count
 * of matches or the time it took. toolOutcome first settles calls without a result and failed
 * ones, so the switch sees only results that are ok. Each case then reads the result in its tool's
 * own form, with help from the parsers, and several fall back on the elapsed time. A shell command
 * can still be marked as failed there, by a timeout or its exit code.
 */
import { countChanges } from "#kit/diff/count-changes.ts";
import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import { formatDuration } from "../../shell/base/format-duration.ts";
import { objectForm } from "./command-results.ts";
import { toolPatchFiles } from "./patches.ts";
import { parseReadResult } from "./read-result.ts";
import { parseSearchResult } from "./search-result.ts";
import { textArgument } from "./tool-arguments.ts";
import { commandSummary } from "./tool-summaries.ts";

/** What came of a call, in a few words at the end of its line. */
export type ToolOutcome = {
  text: string;
  failed?: boolean;
  changes?: { additions: number; deletions: number };
};

export function toolOutcome(invocation: ToolInvocation): ToolOutcome {
  const { call, result } = invocation;
  if (!result) return { text: "" };
  // Under 100 ms the time is left empty, and joined then drops it together with its dot.
  const took = result.elapsedMs >= 100 ? precise(result.elapsedMs) : "";
  if (!result.ok) return { text: joined("failed", took), failed: true };
  const text = typeof result.result === "string" ? result.result : "";

  switch (call.name) {
    case "Bash":
    case "BashOutput": {
      const record = objectForm(result.result);
      const { exitCode, timedOut } = record;
      const output = textArgument(record, "output") ?? text;
      // The command's own duration is preferred to the elapsed time of the call, even when it is
      // below 100 ms.
      const time = typeof record["durationMs"] === "number" ? precise(record["durationMs"]) : took;
      if (timedOut === true) return { text: joined("timed out", time), failed: true };
      // The comparison rests on the exact wording in COMMANDS; changing "Ran tests" there would
      // silently end the tallies.
      const tests = commandSummary(textArgument(call.args, "command")) === "Ran tests" ? testTally(output) : "";
      const hasFailed = typeof exitCode === "number" && exitCode !== 0;
      // It goes on beside the agent's work.
      const state = record["status"] === "running" ? "still running" : record["status"] === "stopped" ? "stopped" : "";
      // A tally takes the place of the exit code, yet a code other than 0 still marks the outcome
      // as failed.
      return { text: joined(tests || (hasFailed ? `exit ${exitCode}` : state), time), failed: hasFailed };
    }
    case "Read": {
      const read = parseReadResult(text);
      if (!read?.content) return { text: "" };
      const count = read.content.split("\n").length;
      const last = read.startLine + count - 1;
      return { text: read.truncationNotice ? `lines ${read.startLine} to ${last}` : counted(count, "line") };
    }
    case "Grep": {
      const found = parseSearchResult(text);
      // Another search program may answer in another way.
      if (!found) return { text: text === "" || /^(?:nothing|no)\b/i.test(text) ? "no matches" : took };
      // Several matches in one file count that file once.
      const files = new Set(found.matches.map(({ path }) => path)).size;
      const more = found.hasMore ? "+" : "";
      return {
        text: `${found.matches.length}${more} ${found.matches.length === 1 ? "match" : "matches"} in ${counted(files, "file")}`,
      };
    }
    case "Glob": {
      // Blank lines, notes in square brackets and the sentence for an empty result are not paths
      // and must not be counted.
      const paths = text.split("\n").filter((line) => line && !line.startsWith("[") && line !== "No file fits.");
      return { text: counted(paths.length, "file") };
    }
    case "Edit":
    case "MultiEdit":
    case "Write":
    case "ApplyPatch": {
      // A file without a diff, such as a deleted one, adds nothing to either side.
      const counts = toolPatchFiles(invocation).map(({ diff }) => countChanges(diff ?? ""));
      const sum = (side: "additions" | "deletions") => counts.reduce((total, count) => total + count[side], 0);
      return { text: "", changes: { additions: sum("additions"), deletions: sum("deletions") } };
    }
    case "WebFetch":
    case "WebSearch":
      return { text: text ? counted(text.split(/\s+/).length, "word") : took };
    default:
      return { text: took };
  }
}

/** How long a step took: "0.4s", "14s", "2m 10s". */
export function precise(ms: number): string {
  // 400 gives "0.4s". The limit lies where one decimal would begin to round up to "10.0s", and
  // formatDuration takes over.
  return ms < 9_950 ? `${(ms / 1_000).toFixed(1)}s` : formatDuration(ms);
}

const joined = (...parts: string[]) => parts.filter(Boolean).join(" · ");

/** "2 failed, 39 passed", as test programs sum up at their end. */
function testTally(output: string): string {
  const tally = (word: string) =>
    [...output.matchAll(new RegExp(`(\\d+)(?:\\u001b\\[[\\d;]*m|\\s)+${word}\\b`, "g"))].at(-1)?.[1];
  const [failed, passed] = [tally("failed"), tally("passed")];
  // "0 failed" is left out, so a clean run reads "39 passed".
  return [failed && failed !== "0" && `${failed} failed`, passed && `${passed} passed`].filter(Boolean).join(", ");
}
