import { TODO_TEXT_MAX, type TodoItem, type TodoScope } from "#ipc/todos.ts";
import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import { numberText } from "../../../shell/base/figure-texts.ts";

export type TodosService = {
  list(scope: TodoScope): Promise<{ todos: TodoItem[] }>;
  add(scope: TodoScope, todo: { text: string; attachments: readonly PromptAttachment[] }): Promise<unknown>;
  setDone(id: string, done: boolean): Promise<unknown>;
  remove(id: string): Promise<boolean>;
};

const USAGE = "Write `/todo` and a text to keep one.";
/**
 * Bound to both ends, so `done 2` is a change while `done with the cart` is a note.
 */
const CHANGE = /^(done|undo|remove)\s+(\d+)$/i;

/** Carries out `/todo`: keeps a note, changes the one with this number in the list, or asks for the list itself. */
export async function runTodoCommand(
  todos: TodosService,
  scope: TodoScope,
  { args, attachments }: { args: string; attachments: readonly PromptAttachment[] },
): Promise<{ kind: "open" } | { kind: "saved"; message: string }> {
  const text = args.trim();
  const [, verb, number] = CHANGE.exec(text) ?? [];
  if (!verb || !number) {
    if (!text && attachments.length === 0) return { kind: "open" };
    if (text.length > TODO_TEXT_MAX)
      throw new Error(`A todo has at most ${numberText(TODO_TEXT_MAX)} characters. Shorten it first.`);
    await todos.add(scope, { text, attachments });
    return { kind: "saved", message: "Added to the project’s todos." };
  }

  // The number is a place in the list as it is now, counted from 1: `2` reads index 1. `0` reads
  // index -1, finds nothing and ends in the error below.
  const { todos: listed } = await todos.list(scope);
  const todo = listed[Number(number) - 1];
  if (!todo) {
    throw new Error(
      listed.length === 0
        ? `The project has no todos yet. ${USAGE}`
        : `There is no todo ${number}; the list has ${listed.length}.`,
    );
  }
  // The pattern ignores case, so the verb is lowered first. What is left for `default` is `undo`.
  switch (verb.toLowerCase()) {
    case "remove":
      await todos.remove(todo.id);
      return { kind: "saved", message: `Removed todo ${number}.` };
    case "done":
      await todos.setDone(todo.id, true);
      return { kind: "saved", message: `Marked todo ${number} done.` };
    default:
      await todos.setDone(todo.id, false);
      return { kind: "saved", message: `Reopened todo ${number}.` };
  }
}
