/*
 * Two tools that replace exact pieces of text in a file, one piece or several in order. Both read
 * the file, bring the texts of the edit into the file's own form, work out the whole new content
 * in memory and hand the content before and after to `applyChange`. A text that does not fit
 * throws before that call, so a failed edit changes nothing.
 */
import { z } from "zod";
import { applyChange, readForEdit } from "./change-file.ts";
import { formOf, type TextForm } from "./text-file.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";

const pathSchema = z.string().min(1).describe("Relative to the workspace folder, or absolute.");
const editSchema = z.object({
  oldString: z
    .string()
    .min(1)
    .describe("The text to replace, exactly as it stands in the file, with its indentation and without line numbers."),
  newString: z.string().describe("The text to put in its place."),
});
/**
 * Only the single edit can set `replaceAll`; the edits of a list go without it, so each of their
 * texts must match exactly once.
 */
type Edit = z.infer<typeof editSchema> & { replaceAll?: boolean | undefined };

export function editTool(kit: Toolkit): ToolBody {
  return toolBody({
    description:
      "Replaces one piece of text in a file. The text must stand there exactly once: take along as many lines around it as that needs, and no more. " +
      "With `replaceAll` every place is changed, as for a new name.",
    input: editSchema.extend({
      path: pathSchema,
      replaceAll: z.boolean().optional().describe("Replace the text wherever it stands."),
    }),
    async run({ path, ...edit }, use) {
      const before = await readForEdit(kit, path);
      await applyChange(kit, { path, before, after: replaced(before, editIn(formOf(before), edit), path) }, use);
      return textResult(`Changed ${path}.`);
    },
  });
}

export function multiEditTool(kit: Toolkit): ToolBody {
  return toolBody({
    description:
      "Makes several replacements in one file, in their order; each one sees the file as those before it left it. " +
      "Each text must stand there exactly once. When one does not fit, nothing is changed.",
    input: z.object({ path: pathSchema, edits: z.array(editSchema).min(1) }),
    async run({ path, edits }, use) {
      const before = await readForEdit(kit, path);
      // Taken once from the content before the first edit, so that all edits are written in the
      // same form.
      const form = formOf(before);
      // Each edit works on the result of the one before: on `a`, the edits `a` to `b` and `b` to
      // `c` give `c`. The index makes the error name the edit that failed, counted from 1.
      const after = edits
        .map((edit) => editIn(form, edit))
        .reduce((text, edit, index) => replaced(text, edit, path, `Edit ${index + 1}: `), before);
      await applyChange(kit, { path, before, after }, use);
      return textResult(`Made ${edits.length} changes in ${path}.`);
    },
  });
}

function editIn({ write }: TextForm, { oldString, newString, ...edit }: Edit): Edit {
  return { ...edit, oldString: write(oldString), newString: write(newString) };
}

function replaced(file: string, { oldString, newString, replaceAll }: Edit, path: string, which = ""): string {
  // Splitting finds the text literally and without overlaps: `x-x-y` split at `x` gives three
  // pieces, so a count of 2. Joining the pieces puts `newString` in as it is, without the special
  // meaning that `$` has in `String.replace`.
  const pieces = file.split(oldString);
  const count = pieces.length - 1;
  if (oldString === newString) throw new Error(`${which}oldString and newString are the same.`);
  if (count === 0)
    throw new Error(`${which}oldString is not in ${path}. Read the file again: every character counts, blanks too.`);
  if (count > 1 && !replaceAll)
    throw new Error(`${which}oldString is in ${path} ${count} times. Take more lines around the one that you mean.`);
  return pieces.join(newString);
}
