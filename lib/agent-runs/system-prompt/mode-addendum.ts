import { VERTICAL_SLICING_IMPLEMENTATION } from "#lib/agent-runs/guidance/vertical-slices.ts";
import type { RunSurface } from "#lib/agent-runs/run-surface.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import { text } from "./texts.ts";

const BOUNDARY_CONTRACT_CHECKS = text("boundary-contract-checks");
const READ_ONLY_SHELL_NOTE = text("read-only-shell-note");

const DESCRIBE_CHANGES =
  " When the person wants a change, describe it with concrete code, based on the files that you inspected.";

export type AddendumInput = {
  mode: RunMode;
  /** What the run is for, where that differs from what its mode is made for. */
  kind?: RunKind | undefined;
  /** "classifier" means that the thread left the mode to the application. */
  modeSource: string;
  /** The run can load the syntax of wireframes. */
  wireframeLoader: boolean;
  /** The run can load longer guides. */
  guidanceLoader: boolean;
  surface: RunSurface;
};

/** Tells an agent which mode it is in and what that allows. */
export function pickAddendum(input: AddendumInput): string {
  const { kind, mode, surface } = input;
  if (mode === "implementing") return implementingAddendum(input);
  if (mode === "planning") return planningAddendum(input);
  const tools = readOnlyToolsNote(surface);
  // Tarn starts threads for changes.
  if (mode === "asking") return text("asking-addendum", { tools, changes: kind === "tarn" ? "" : DESCRIBE_CHANGES });
  const outside = surface.webTools
    ? "For questions about the outside world, use web tools and cite your sources."
    : "Say when a question needs sources from outside.";
  return text("research-addendum", { tools, outside });
}

function implementingAddendum({ modeSource, guidanceLoader, surface }: AddendumInput): string {
  const framing =
    modeSource === "classifier" ? text("auto-mode-framing") : "You are in IMPLEMENTING MODE for this turn.";
  const secrets = surface.questionChannel === "AskUser" ? "sandbox-secret-bullet" : "missing-secret-bullet";
  const workflow = text("implementing-workflow", {
    reports: surface.task ? "; explorer reports are evidence" : "",
    slicing: VERTICAL_SLICING_IMPLEMENTATION,
    secrets: surface.sandboxSecrets ? `${text(secrets)}\n` : "",
    screenshot: surface.browser ? ", and look at a screenshot of the changed region before you finish" : "",
    derived_state: text(guidanceLoader ? "derived-state-trigger" : "derived-state-bullet"),
    commit: surface.commit ? text("commit-bullets") : "",
  });
  return [framing, workflow.trimEnd(), BOUNDARY_CONTRACT_CHECKS].join("\n\n");
}

function planningAddendum({ kind, wireframeLoader, surface }: AddendumInput): string {
  const tools = ["`Read`", "`Glob`", "`Grep`"];
  if (surface.languageServer) tools.push("language server");
  if (surface.webTools) tools.push("web");
  if (kind === "page-revision") return text("page-revision-addendum", { tools: tools.join(", ") });
  return text("planning-addendum", {
    tools: tools.join(", "),
    wireframe_syntax: wireframeLoader
      ? "Call `wireframe_vocabulary` for its syntax first."
      : "Its syntax stands in your base instructions.",
  });
}

/** Says what a run can do that has no tools to change anything. */
function readOnlyToolsNote({ languageServer, webTools, readOnlyShell }: RunSurface): string {
  const abilities = ["read files", "search code"];
  if (languageServer) abilities.push("query the language server");
  if (webTools) abilities.push("use web tools");
  const last = abilities.pop();
  return [
    "The runtime has not given you write tools (no Edit, Write, Patch).",
    `You can ${abilities.join(", ")} and ${last}.`,
    readOnlyShell ? READ_ONLY_SHELL_NOTE : "There is no shell in this mode: describe commands instead of running them.",
  ].join(" ");
}

/** Tells an agent outside planning mode how to treat plans. */
export function planToolNote(mode: RunMode): string {
  const implementing = mode === "implementing";
  return text("plan-note", {
    authorised: implementing
      ? "A request to build, update, fix or implement authorises the work. A plan that you make for yourself is a working checklist, which you carry out in this run.\n"
      : "",
    continued: implementing
      ? "When a plan and its implementation are both requested now, go on with the authorised work in this run."
      : "",
  }).trimEnd();
}
