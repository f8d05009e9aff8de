/*
 * Pins which blocks a run's instructions hold, in which order, and what some of them must or must
 * not say. The helper `blocksOf` fills in a whole input from a few overrides and derives the
 * surface with the real `deriveLocalSurface`, so the cases name tools instead of setting flags. A
 * last test goes through combinations of settings for defects that any block could bring in.
 */
import { expect, test } from "vitest";
import { deriveLocalSurface } from "#lib/agent-runs/run-surface.ts";
import { type EnginePromptInput, enginePromptBlocks } from "./engine-prompt.ts";

/**
 * Three of these set surface flags: `load_guidance` both `c4` and `richVisuals`, `thread_commit`
 * the commit flag and `sandbox_secret_promote` the secrets one. `wireframe_vocabulary` sets none.
 */
const THREAD_TOOLS = ["load_guidance", "wireframe_vocabulary", "thread_commit", "sandbox_secret_promote"];

/**
 * The four fields added here are no part of the engine's input. `blocksOf` takes them out and uses
 * them to derive the surface, and `mcpTools` also decides `threadTools`.
 */
type Case = Partial<EnginePromptInput> & {
  family?: "api" | "codex" | "claude-code";
  tools?: string[];
  mcpTools?: string[];
  attended?: boolean;
};

/**
 * An `attended` that is left out arrives as undefined, for which `deriveLocalSurface` takes its
 * default of an interactive run.
 */
function blocksOf({ family = "claude-code", tools, mcpTools = THREAD_TOOLS, attended, ...input }: Case) {
  const { mode = "implementing" } = input;
  const engineTools = tools ?? [
    "Read",
    "Bash",
    "WebFetch",
    "Diagnose",
    "AskUser",
    ...(family === "api" ? [] : ["Task"]),
  ];
  // The case's own fields are spread last, so they replace the defaults above them, the persona
  // included.
  return enginePromptBlocks({
    persona: "You are Tarnwick.",
    mode,
    modeSource: "user_picked",
    orchestrated: false,
    delegated: false,
    orchestrationRuntime: "advisory",
    threadTools: mcpTools.includes("load_guidance"),
    brevity: "standard",
    surface: deriveLocalSurface(family, mode, engineTools, mcpTools, attended),
    ...input,
  });
}

/**
 * The blocks between `plan` and `wireframe-output` when an implementing run has everything. The
 * cases cut from this string what their mode or family loses.
 */
const withTools = "slicing wireframe-policy prototypes architecture widgets visual-replies handbook delegation";
const end = "wireframe-output grounding case response-contract tool-policy response-style";

// `brevity` shows up in the terse case alone, because the standard level has no note. The API case
// gets neither `strategy` nor `delegation`, since its default tools lack `Task`, although it is
// marked as orchestrated.
test.each<[string, Case, string]>([
  ["implements with its thread's tools", {}, `persona mode plan ${withTools} ${end}`],
  ["plans", { mode: "planning" }, `persona mode ${withTools.replace(" prototypes", "")} ${end}`],
  ["answers", { mode: "asking" }, `persona mode plan ${withTools.replace(/slicing | prototypes/g, "")} ${end}`],
  ["leads a team", { orchestrated: true }, `persona mode strategy plan ${withTools} ${end}`],
  [
    "works on an API model, which has no team",
    { family: "api", orchestrated: true },
    `persona mode plan ${withTools.replace(" delegation", "")} ${end}`,
  ],
  [
    "has no tools of its thread",
    { mcpTools: [], brevity: "terse" },
    `persona wireframe-guide mode plan slicing wireframe-policy prototypes ${end} brevity`,
  ],
])("the blocks of a run that %s", (_, input, ids) => {
  // Whole lists are compared, so a block in the wrong place fails just as a missing or additional
  // one does.
  expect(blocksOf(input).map(({ id }) => id)).toEqual(ids.split(" "));
});

// `kind` reaches the mode block with the rest of the input: "page-revision" swaps the planning
// text for another, and "tarn" empties the slot about describing changes.
test("what a run is for counts more than what its mode is made for", () => {
  const mode = (input: Case) => blocksOf(input).find(({ id }) => id === "mode")!.text;
  expect(mode({ mode: "planning" })).toContain("Produce an implementation plan");
  expect(mode({ mode: "planning", kind: "page-revision" })).not.toContain("Produce an implementation plan");
  expect(mode({ mode: "asking" })).toContain("describe it with concrete code");
  expect(mode({ mode: "asking", kind: "tarn" })).not.toContain("describe it");
});

test("a persona that knows how to draw gets no second guide, and the contract in place of the pointer to one", () => {
  const persona = "You design.\n\nWireframe vocabulary (runtime v1):\n- …";
  const blocks = blocksOf({ persona });
  expect(blocks.some(({ id }) => id === "wireframe-guide")).toBe(false);
  expect(blocks.find(({ id }) => id === "wireframe-output")?.text).toMatch(/^Twireframe output contract:/);
});

// After the title and the input come the id of the block to look at, the parts that it must
// contain and the parts that it must not.
test.each<[string, Case, string, string[], string[]]>([
  ["a mode that the thread left open", { modeSource: "classifier" }, "mode", ["You are in AUTO MODE"], []],
  ["a question to Codex", { family: "codex" }, "response-contract", ["`request_user_input`"], ["AskUser"]],
  ["a secret where questions have a form", {}, "mode", ["`sandboxSecret`", "`thread_commit`"], []],
  ["a secret for Codex", { family: "codex" }, "mode", ["secret settings"], ["`sandboxSecret`"]],
  [
    "a folder without delivery",
    { mcpTools: ["load_guidance"] },
    "mode",
    ["derived-state"],
    ["thread_commit", "secret"],
  ],
  ["nobody to ask", { attended: false }, "case", ["Report the missing identifier"], ["call of"]],
  ["a shell that only reads", { mode: "asking" }, "mode", ["ASKING MODE", "use web tools.", "$TMPDIR"], ["no shell"]],
  [
    "no shell",
    { mode: "research", tools: ["Read"] },
    "mode",
    ["read files and search code.", "no shell"],
    ["web tools."],
  ],
  ["work by oneself", { family: "api" }, "tool-policy", ["`load_guidance`", "`sqlite3`"], ["Task", "scout"]],
  ["a delegated run", { delegated: true }, "tool-policy", ["Parallel Task work"], ["scout"]],
])("%s", (_, input, id, present, absent) => {
  // A case whose block is absent fails here with a type error, before any part is compared.
  const text = blocksOf(input).find((block) => block.id === id)!.text;
  for (const part of present) expect(text).toContain(part);
  for (const part of absent) expect(text).not.toContain(part);
});

test("no prompt shows a seam, and all stay short enough to be read", () => {
  // Four modes, three families, two sets of thread tools and three levels of brevity make 72
  // prompts.
  for (const mode of ["implementing", "planning", "asking", "research"] as const)
    for (const family of ["api", "codex", "claude-code"] as const)
      for (const mcpTools of [THREAD_TOOLS, []])
        for (const brevity of ["terse", "standard", "detailed"] as const) {
          const blocks = blocksOf({ mode, family, mcpTools, brevity, orchestrated: true });
          const text = blocks.map((block) => block.text).join("\n");
          // Looks for values that were missing or no string, slots left unfilled and white space
          // at the very end. The blocks are joined with a single line break, so one that ends in a
          // blank line shows up as three breaks in a row.
          expect(text).not.toMatch(/undefined|\[object|\n\n\n|<!-- slot|\s$/);
          expect(text.split(/\s+/).length).toBeLessThan(4_000);
        }
});
