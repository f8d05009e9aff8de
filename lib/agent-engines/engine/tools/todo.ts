/*
 * Takes a whole checklist from the model, sends it on as an event and answers with how many items
 * are open. Nothing is kept between calls, so a list that leaves an item out has lost it.
 */
import { z } from "zod";
import { todoItemSchema } from "#shared/events/progress.ts";
import { type ToolBody, textResult, toolBody } from "./toolkit.ts";

export function todoTool(): ToolBody {
  return toolBody({
    description:
      "Shows the person a checklist of the work, and keeps you on course. Use it for work of several steps, not for a single one. " +
      "Each call replaces the whole list. Keep exactly one item in progress, and mark an item done as soon as it is.",
    input: z.object({
      items: z.array(
        todoItemSchema.extend({
          id: z.string().describe("Stays the same while the item's text or status changes."),
          text: z.string().min(1).describe("What is to be done, in a few words."),
        }),
      ),
    }),
    async run({ items }, use) {
      use.emit({ kind: "todo.updated", data: { items } });
      // With one of three items done the answer says 2 of 3; an empty list counts as all done.
      const open = items.filter(({ status }) => status !== "done").length;
      return textResult(
        open > 0 ? `The list is shown: ${open} of ${items.length} to do.` : "The list is shown: all done.",
      );
    },
  });
}
