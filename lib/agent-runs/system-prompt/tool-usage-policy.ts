/*
 * Writes the two halves of the tool policy: which tools to use and how to group calls, and how
 * much work to hand to sub-agents. Both are built from the run's surface, and `enginePromptBlocks`
 * joins them into one block, where an empty second half adds nothing.
 */
import { DIRECT_TASK_RULE } from "#lib/agent-runs/guidance/delegation.ts";
import type { RunSurface } from "#lib/agent-runs/run-surface.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import { text } from "./texts.ts";

const DIRECT_WORK_POLICY = text("direct-work-policy");
const TEAM_TOOL_DELEGATION_POLICY = text("team-delegation-policy");
const TASK_POLICY = `- ${DIRECT_TASK_RULE}\n${text("direct-task-brief")}`;

/** Which tool for what, and which calls go out together. */
export function toolUsagePolicy({ task, readOnlyShell, c4: loader }: RunSurface, mode: RunMode): string {
  const together =
    "Make independent tool calls together in one turn, and in sequence only when one result sets the arguments of another.";
  const parallelTasks = task ? " Parallel Task work uses the shape that the Task description advertises." : "";
  const isImplementing = mode === "implementing";
  const files = `Use the file tools (${isImplementing ? "Read, Edit, Write, Grep, Glob" : "Read, Grep, Glob"}) for files`;
  // Matters outside implementing mode only. Without a shell it is empty, and the sentence ends
  // after the file tools.
  const looking = readOnlyShell
    ? ", and Bash for commands that only look, with git and command-line tools such as `jq` and `sqlite3`"
    : "";
  const shell = isImplementing
    ? ", and Bash for commands, builds, tests, git and command-line tools such as `jq`, `sqlite3` and `gh`"
    : looking;
  // The `c4` flag is set by the presence of `load_guidance`, so it serves here as the sign that
  // guides can be loaded.
  const guides = loader
    ? "\n- Guides come from `load_guidance`, with the guide's name as the topic. Follow one that you load, and load it again only when it has left your context."
    : "";
  // Each optional part brings its own leading space, comma or line break, so an empty one leaves
  // no gap.
  return `Tool usage policy:\n- ${together}${parallelTasks}\n- ${files}${shell}.${guides}`;
}

/** How far an agent works by itself; nothing where it has no choice, or where its strategy note says it. */
export function delegationPolicy(
  { task }: RunSurface,
  { kind, ...strategy }: { kind?: RunKind | undefined; orchestrated: boolean; delegated: boolean },
): string {
  // The order decides: without `Task` even an orchestrated run gets nothing, and a run marked both
  // orchestrated and delegated gets the team's policy.
  if (!task) return "";
  if (strategy.orchestrated) return TEAM_TOOL_DELEGATION_POLICY;
  if (strategy.delegated) return "";
  // Tarn does no work itself.
  return kind === "tarn" ? TASK_POLICY : `${DIRECT_WORK_POLICY}\n${TASK_POLICY}`;
}
