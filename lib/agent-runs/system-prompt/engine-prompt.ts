/*
 * Assembles an agent's system prompt from fixed texts and from texts that depend on the run.
 * `enginePromptBlocks` first works out a few conditions from the mode, the persona and the run's
 * tools, then lists every candidate block in its final order, with an empty or false text where
 * one does not apply, and drops those. `buildEngineSystemPrompt` joins the rest with the
 * separator. Nothing is kept between calls, and the constant texts are read once, when the module
 * loads.
 */
import { CLEAR_WRITING_GUIDANCE } from "#lib/agent-runs/guidance/clear-writing.ts";
import { DELEGATION_GUIDANCE_TRIGGER } from "#lib/agent-runs/guidance/delegation.ts";
import { PRODUCT_HANDBOOK_TRIGGER } from "#lib/agent-runs/guidance/product-handbook.ts";
import { PROTOTYPE_GUIDANCE_TRIGGER, PROTOTYPE_WITHOUT_LOADER } from "#lib/agent-runs/guidance/prototypes.ts";
import {
  VERTICAL_SLICING_GUIDE,
  VERTICAL_SLICING_IMPLEMENTATION_SUPPLEMENT,
  VERTICAL_SLICING_TRIGGER,
} from "#lib/agent-runs/guidance/vertical-slices.ts";
import {
  C4_GUIDANCE_TRIGGER,
  VISUAL_REPLY_TRIGGER,
  WIDGET_GUIDANCE_TRIGGER,
} from "#lib/agent-runs/guidance/visuals.ts";
import {
  TWIRE_FRAME_AUTHORING_GUIDE,
  TWIRE_FRAME_GUIDE_HEADING_PREFIX,
  TWIRE_FRAME_OUTPUT_CONTRACT,
} from "#lib/agent-runs/guidance/wireframes.ts";
import type { RunSurface } from "#lib/agent-runs/run-surface.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import type { Brevity } from "#shared/product/run-settings.ts";
import { brevityNote } from "./brevity.ts";
import { pickAddendum, planToolNote } from "./mode-addendum.ts";
import { caseIdentificationGuidance, userResponseContract } from "./questions.ts";
import { DELEGATED_RUN_NOTE, type OrchestrationRuntime, orchestratedRunNote } from "./run-strategy.ts";
import { BLOCK_SEPARATOR } from "./separate-block.ts";
import { text } from "./texts.ts";
import { delegationPolicy, toolUsagePolicy } from "./tool-usage-policy.ts";

const TWIRE_FRAME_POLICY = text("wireframe-policy");
const TWIRE_FRAME_STUB = text("wireframe-stub");
const RESPONSE_STYLE = text("response-style", { clear_writing: CLEAR_WRITING_GUIDANCE });

export type EnginePromptInput = {
  /** The speaking bot's own prompt. */
  persona: string;
  kind?: RunKind | undefined;
  mode: RunMode;
  modeSource: string;
  /**
   * Where this and `delegated` are both set, this one wins, here as in `delegationPolicy`.
   */
  orchestrated: boolean;
  delegated: boolean;
  orchestrationRuntime: OrchestrationRuntime;
  /** The run has the thread's tools for wireframes and for longer guides. */
  threadTools: boolean;
  brevity: Brevity;
  /**
   * Must come from the same mode as `mode` above: `readOnlyShell` was already settled by it.
   */
  surface: RunSurface;
};

/**
 * A text that is false, undefined or empty marks a block as absent.
 */
type Block = { id: string; text: string | false | undefined };

/**
 * The blocks of an agent's instructions that are present, in their order. The persona is first and never varies with the
 * run's settings, since providers keep a prompt's beginning; what varies most stands last.
 */
export function enginePromptBlocks(input: EnginePromptInput): { id: string; text: string }[] {
  const { persona, mode, threadTools: loader, surface } = input;
  // A persona that carries the heading of the wireframe guide already teaches the syntax, so
  // neither the guide nor a pointer to the loading tool is added.
  const drawsByPersona = persona.includes(TWIRE_FRAME_GUIDE_HEADING_PREFIX);
  // Three outcomes follow. A persona that draws gets just the output contract, a run with the
  // loader gets the stub that stands in for it, and a run with neither gets the full guide and the
  // contract.
  const wireframeLoader = loader && !drawsByPersona;
  const changesCode = mode === "implementing";
  // Used without the loader only. An implementing run takes the supplement, because its mode block
  // already contains `VERTICAL_SLICING_IMPLEMENTATION`; a planning run needs the guide itself.
  const slicing = changesCode ? VERTICAL_SLICING_IMPLEMENTATION_SUPPLEMENT : VERTICAL_SLICING_GUIDE;
  // The list below still drops this note when the run has no `Task` tool, so an orchestrated API
  // run without it reads nothing about a team.
  const strategy = input.orchestrated
    ? orchestratedRunNote(input.orchestrationRuntime)
    : input.delegated && DELEGATED_RUN_NOTE;
  // The delegation policy can be empty, and the filter then keeps a stray line break off the end
  // of the block.
  const toolPolicy = [toolUsagePolicy(surface, mode), delegationPolicy(surface, input)].filter(Boolean).join("\n");

  // The order here is the order in the prompt. Each condition stands beside its text, so a
  // research run, for example, passes through with neither slicing nor prototypes.
  const blocks: Block[] = [
    { id: "persona", text: persona },
    { id: "wireframe-guide", text: !drawsByPersona && !wireframeLoader && TWIRE_FRAME_AUTHORING_GUIDE },
    { id: "mode", text: pickAddendum({ ...input, wireframeLoader, guidanceLoader: loader }) },
    { id: "strategy", text: surface.task && strategy },
    { id: "plan", text: mode !== "planning" && planToolNote(mode) },
    { id: "slicing", text: (changesCode || mode === "planning") && (loader ? VERTICAL_SLICING_TRIGGER : slicing) },
    { id: "wireframe-policy", text: TWIRE_FRAME_POLICY },
    { id: "prototypes", text: changesCode && (loader ? PROTOTYPE_GUIDANCE_TRIGGER : PROTOTYPE_WITHOUT_LOADER) },
    { id: "architecture", text: surface.c4 && C4_GUIDANCE_TRIGGER },
    { id: "widgets", text: loader && surface.richVisuals && WIDGET_GUIDANCE_TRIGGER },
    { id: "visual-replies", text: loader && surface.richVisuals && VISUAL_REPLY_TRIGGER },
    { id: "handbook", text: loader && PRODUCT_HANDBOOK_TRIGGER },
    { id: "delegation", text: loader && surface.task && DELEGATION_GUIDANCE_TRIGGER },
    { id: "wireframe-output", text: wireframeLoader ? TWIRE_FRAME_STUB : TWIRE_FRAME_OUTPUT_CONTRACT },
    { id: "grounding", text: groundingNote(surface) },
    { id: "case", text: caseIdentificationGuidance(surface.questionChannel) },
    { id: "response-contract", text: userResponseContract(surface.questionChannel) },
    { id: "tool-policy", text: toolPolicy },
    { id: "response-style", text: RESPONSE_STYLE },
    { id: "brevity", text: brevityNote(input.brevity) },
  ];
  // Besides dropping absent blocks, this narrows `text` to a string, which a plain filter followed
  // by the same return type might not.
  return blocks.flatMap(({ id, text }) => (text ? [{ id, text }] : []));
}

/** Only a run with sub-agents has reports to judge. */
function groundingNote({ task }: RunSurface): string {
  // The value brings its own line breaks, so that without reports a single break remains in their
  // place.
  return text("grounding-note", { reports: task ? `\n${text("grounding-reports")}\n\n` : "\n" });
}

/** An agent's own instructions. The same input gives the same text, byte for byte. */
export function buildEngineSystemPrompt(input: EnginePromptInput): string {
  // `promptSections` splits on this same separator, so another one here would leave it with a
  // single undivided block.
  return enginePromptBlocks(input)
    .map((block) => block.text)
    .join(BLOCK_SEPARATOR);
}
