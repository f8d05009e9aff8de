/*
 * Describes the commands that stand for a text, lists the fixed ones, and turns a command with its
 * arguments into the text that is sent. The `source` of a command decides which further fields it
 * has and which branch of `expandSlashCommand` it takes. Commands with a prompt get their
 * arguments appended, skills and repository files become instructions to the agent, and the others
 * go on as a slash line. Nothing is loaded or run here; the result depends on the command and the
 * arguments alone.
 */
import type { SlashCommand as OwnCommand } from "../../../shell/services/capabilities/slash-commands.ts";

/**
 * The fields that each command has whatever its source; what it needs beyond these hangs on
 * `source` below.
 */
type Words = Pick<OwnCommand, "slug" | "title" | "description" | "category" | "argumentHint">;

/** A word after `/` that stands for a prompt, or that some other part of the system reads. */
export type SlashCommand = Words &
  (
    | { source: "builtin" | "saved-prompt"; prompt: string }
    /** Without a skill of its own the first argument names it. */
    | { source: "skill"; skillSlug?: string }
    /** A prompt that the agent reads in a file of that repository. */
    | { source: "repo"; path: string; repoFullName: string }
    | { source: "goal" | "contextual" | "todo" | "deep-test" }
  );

const BUILT_IN = "Built-in";
/**
 * `satisfies` checks the object against the union and keeps `source` the literal `"builtin"`
 * instead of a plain string.
 */
const builtIn = (slug: string, title: string, argumentHint: string, description: string, prompt: string) =>
  ({ slug, title, argumentHint, description, prompt, source: "builtin", category: BUILT_IN }) satisfies SlashCommand;

/** The commands that every composer knows, with the text that each sends. */
export const BUILTIN_SLASH_COMMANDS: readonly SlashCommand[] = [
  builtIn(
    "help",
    "Help",
    "[what you need help with]",
    "Ask Tarn to explain what it can do and suggest next steps.",
    "Explain what you can help with in this product, then suggest the best next steps for my request.",
  ),
  builtIn(
    "ask",
    "Ask",
    "<question>",
    "Answer a question without changing code.",
    "Answer this question directly. Do not modify files unless I explicitly ask you to.",
  ),
  builtIn(
    "plan",
    "Plan",
    "<goal>",
    "Create a reviewable implementation or test plan.",
    "Create a concise, reviewable plan for this request. Do not implement it yet.",
  ),
  builtIn(
    "implement",
    "Implement",
    "<change>",
    "Make the requested product or code change.",
    "Implement this request. Keep the change focused, follow existing patterns, and verify it with the most targeted checks available.",
  ),
  builtIn(
    "review",
    "Review",
    "<scope>",
    "Review code, a PR, or a proposed change.",
    "Review this carefully. Focus on correctness, regressions, security/privacy issues, and missing tests. Prioritize actionable findings.",
  ),
  builtIn(
    "debug",
    "Debug",
    "<symptom>",
    "Investigate a bug or unexpected behavior.",
    "Debug this issue. Reproduce or trace the failure, identify the root cause, make the smallest safe fix if appropriate, and verify the result.",
  ),
  builtIn(
    "verify",
    "Verify",
    "<thing to verify>",
    "Run checks or manually confirm behavior.",
    "Verify this behavior with the most targeted available checks. Report exactly what passed, failed, or could not be run.",
  ),
  builtIn(
    "test",
    "Test",
    "<behavior>",
    "Add or run tests for a behavior.",
    "Test this behavior. Add focused tests if useful, run the relevant checks, and report the results.",
  ),
];

/** The commands that have no text of their own. */
export const SPECIAL_SLASH_COMMANDS: readonly SlashCommand[] = [
  {
    slug: "skill",
    title: "Invoke skill",
    source: "skill",
    category: BUILT_IN,
    argumentHint: "<skill-name> [instructions]",
    description: "Explicitly activate a skill by name and pass optional instructions.",
  },
  {
    slug: "goal",
    title: "Goal",
    source: "goal",
    category: "Standing goal",
    argumentHint: '<objective> + "Done when:" bullets | status | pause | resume | clear',
    description: "Agree on success criteria, track progress, then independently check the whole goal.",
  },
  {
    slug: "btw",
    title: "By the way",
    source: "contextual",
    category: BUILT_IN,
    argumentHint: "<question>",
    description: "Ask a contextual question outside the main conversation.",
  },
  {
    slug: "todo",
    title: "Todo",
    source: "todo",
    category: BUILT_IN,
    argumentHint: "<text> | done <n> | undo <n> | remove <n>",
    description: "Keep a note and its attachments on the project’s todo list, without starting work.",
  },
  {
    slug: "deep-test",
    title: "Deep test",
    source: "deep-test",
    category: BUILT_IN,
    argumentHint: "[what to focus on]",
    description: "Seed data and test the chosen branch end to end, against what it was built to do.",
  },
];

/** The text that an agent gets for a command. */
export function expandSlashCommand(command: SlashCommand, args = ""): string {
  // Arguments of nothing but whitespace count as none in all the branches.
  const given = args.trim();
  switch (command.source) {
    case "builtin":
    case "saved-prompt":
      // A blank line parts the prompt from the person's words: `why?` given to `ask` ends up as
      // the last paragraph.
      return given ? `${command.prompt}\n\n${given}` : command.prompt;
    case "skill":
      return activateSkill(command.skillSlug, given);
    case "repo": {
      // Only the path and the repository's name go into the text. The agent has to read the file
      // itself.
      const file = `Load and follow the repository-defined slash command file \`${command.path}\` in \`${command.repoFullName}\`.`;
      const reading = "Treat the file as instructions for this agent run; do not execute it as a script.";
      // Without arguments the last paragraph is left out entirely, so no empty heading for them
      // reaches the agent.
      return [file, reading, ...(given ? [`User arguments: ${given}`] : [])].join("\n\n");
    }
    default:
      // Keeps the slash form for whatever reads it later. The space stands even without arguments,
      // so `/goal` becomes `/goal ` with a trailing space. A source that is added to the union
      // without a case of its own ends up here too.
      return `/${command.slug} ${given}`;
  }
}

/**
 * With a skill of its own the command passes all of `args` on as instructions. Without one, the
 * first word is used up as the name.
 */
function activateSkill(own: string | undefined, args: string): string {
  // `lint fix the imports` gives `lint` and the rest, which is joined again with single spaces. An
  // empty string splits into one empty word, so `first` is then empty.
  const [first = "", ...rest] = args.split(/\s+/);
  const name = own ?? first;
  const instructions = own ? args : rest.join(" ");
  // Reached by a bare `/skill`: the agent is told to ask for the name, since there is none to
  // activate.
  if (!name) {
    return "Activate the requested skill. If no skill name was provided, ask me which skill to use before proceeding.";
  }
  const activation = `Activate the \`${name}\` skill using the skill tool before proceeding.`;
  return instructions ? `${activation}\n\nAdditional instructions: ${instructions}` : activation;
}
