import { expect, test, vi } from "vitest";
import { TODO_TEXT_MAX } from "#ipc/todos.ts";
import { commandArguments, commandText } from "./command-text.ts";
import { besides } from "./composer-commands.ts";
import { matchCommandArgument } from "./match-command-argument.ts";
import { parseSlashInput } from "./parse-slash-input.ts";
import {
  BUILTIN_SLASH_COMMANDS,
  expandSlashCommand,
  type SlashCommand,
  SPECIAL_SLASH_COMMANDS,
} from "./slash-command.ts";
import { runTodoCommand, type TodosService } from "./todo-command.ts";

/**
 * Blank values for the fields that the type requires but that these tests don't look at.
 */
const words = { title: "", description: "", category: "", argumentHint: "" };
/**
 * The last three add the sources that the fixed lists lack or leave open: a saved prompt, a skill
 * with its own slug, and a file of a repository.
 */
const commands: SlashCommand[] = [
  ...BUILTIN_SLASH_COMMANDS,
  ...SPECIAL_SLASH_COMMANDS,
  { ...words, slug: "release-notes", source: "saved-prompt", prompt: "Write the release notes." },
  { ...words, slug: "lint", source: "skill", skillSlug: "lint" },
  { ...words, slug: "git:tidy", source: "repo", path: ".claude/commands/git/tidy.md", repoFullName: "shop" },
];
const model = { slug: "model", aliases: ["m"] };

/** What a text comes to: the text that is sent, or what happens in its place. */
function outcome(text: string): string {
  // `commandText` has to come first: `parseSlashInput` looks for a slash at the very start, yet
  // the row with a line break before `/Release.Notes` must find its command.
  const parsed = parseSlashInput(commandText(text), commands, [model]);
  if (parsed.kind === "unknown") return `unknown: ${parsed.word}`;
  if (parsed.kind === "action") return `${parsed.action.slug}(${parsed.args})`;
  return parsed.command ? expandSlashCommand(parsed.command, commandArguments(text, [])) : parsed.text;
}

// In `//help me` one slash goes and the rest is a prompt. `/src/main.ts` has a second slash in its
// word and so counts as a path. In `/ help` the word before the space is empty, which names
// nothing.
test.each([
  ["Hello /help", "Hello /help"],
  ["//help me", "/help me"],
  ["/src/main.ts fails", "/src/main.ts fails"],
  ["/", "unknown: "],
  ["/ help", "unknown: "],
  ["/nothing like it", "unknown: nothing"],
  ["/m  opus 5 ", "model(opus 5)"],
  ["/ASK  why? ", "Answer this question directly. Do not modify files unless I explicitly ask you to.\n\nwhy?"],
  ["\n /Release.Notes", "Write the release notes."],
  [
    "/skill lint fix the imports",
    "Activate the `lint` skill using the skill tool before proceeding.\n\nAdditional instructions: fix the imports",
  ],
  [
    "/skill",
    "Activate the requested skill. If no skill name was provided, ask me which skill to use before proceeding.",
  ],
  [
    "/lint fix the imports",
    "Activate the `lint` skill using the skill tool before proceeding.\n\nAdditional instructions: fix the imports",
  ],
  [
    "/git:tidy the tags",
    "Load and follow the repository-defined slash command file `.claude/commands/git/tidy.md` in `shop`.\n\nTreat the file as instructions for this agent run; do not execute it as a script.\n\nUser arguments: the tags",
  ],
  ["/goal", "/goal "],
  ["/goal Ship it\nDone when:\n- it ships", "/goal Ship it\nDone when:\n- it ships"],
])("%j comes to %j", (text, expected) => {
  expect(outcome(text)).toBe(expected);
});

test.each([
  ["", null],
  ["opus", "opus"],
  ["claude OPUS 5", "claude:opus-5"],
  ["gpt", null],
  ["gpt mini", "codex:mini"],
  ["llama", null],
])("the argument %j names %j", (argument, expected) => {
  // `opus` is also part of `claude:opus-5`, but the exact match on a value or label is tried first
  // and finds one. `gpt` is in two of the texts, the last time through `searchText`, so it names
  // none; `gpt mini` leaves only the last.
  const options = [
    { value: "opus", label: "An older one" },
    { value: "claude:opus-5", label: "Claude Opus 5" },
    { value: "codex:gpt", label: "GPT 5" },
    { value: "codex:mini", label: "Mini", searchText: "gpt small" },
  ];
  expect(matchCommandArgument(argument, options, (option) => option)?.value ?? null).toBe(expected);
});

test("a todo is kept, and changed by its number", async () => {
  // `list` hands out this very array on each call, so setting its length to 0 further down empties
  // the project's list.
  const listed = [{ id: "a" }, { id: "b" }];
  const todos = {
    list: vi.fn(async () => ({ todos: listed })),
    add: vi.fn(),
    setDone: vi.fn(),
    remove: vi.fn(),
  };
  // An attachment can be a bare `{}`, since the command only counts them and passes them on to the
  // mock.
  const run = (args: string, attachments: unknown[] = []) =>
    runTodoCommand(todos as unknown as TodosService, { threadId: "t" }, { args, attachments: attachments as [] });

  expect(await run(" ")).toEqual({ kind: "open" });
  expect(await run("", [{}])).toEqual({ kind: "saved", message: "Added to the project’s todos." });
  // Begins with a verb but has no number behind it, so it is a note and not a change.
  await run("done with the cart");
  await expect(run("x".repeat(TODO_TEXT_MAX + 1))).rejects.toThrow("A todo has at most 4,000 characters.");
  // The text that was too long is missing here: it is refused before `add` is called.
  expect(todos.add.mock.calls.map(([, { text }]) => text)).toEqual(["", "done with the cart"]);
  // Numbers count from 1, so 2 is the item `b`. `Undo` shows that the case of the verb doesn't
  // matter.
  await run("done 2");
  await run("Undo 1");
  expect(todos.setDone.mock.calls).toEqual([
    ["b", true],
    ["a", false],
  ]);
  expect(await run("remove 1")).toEqual({ kind: "saved", message: "Removed todo 1." });
  await expect(run("done 3")).rejects.toThrow("There is no todo 3; the list has 2.");
  listed.length = 0;
  await expect(run("remove 1")).rejects.toThrow(/^The project has no todos yet\. /);
});

test("a command of the person's that is called like a built-in one can be written too", () => {
  const own = ["review", "review-2", "lint"].map((slug): SlashCommand => {
    return { ...words, slug, source: "saved-prompt", prompt: slug };
  });
  // `review` is taken by the built-in command and `review-2` by another of the person's own, so
  // the first becomes `review-3`. The others keep their slugs and their places.
  expect(besides(BUILTIN_SLASH_COMMANDS, own).map(({ slug }) => slug)).toEqual(["review-3", "review-2", "lint"]);
});
