/*
 * Turns a patch text into changes of files in the workspace. The patch is parsed, checked for
 * files named twice, and worked out entry by entry into a list of FileChange, where a null before
 * means a new file and a null after a deleted one. Only when the whole list stands are the changes
 * applied, one by one in the order of the patch.
 */
import { z } from "zod";
import { applyChange, type FileChange, readForEdit } from "./change-file.ts";
import { type Hunk, type PatchedFile, parsePatch, patchText } from "./patch-text.ts";
import { asReplacement, formOf } from "./text-file.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";

const EXAMPLE = `*** Begin Patch
*** Update File: src/greet.py
@@ def greet(name):
-    print("Hi " + name)
+    print(f"Hello {name}")
     return name
*** Add File: docs/greet.md
+# Greeting
*** Delete File: old.txt
*** End Patch`;

export function applyPatchTool(kit: Toolkit): ToolBody {
  return toolBody({
    description:
      `Changes several files, or several places of a file, in one step. When something does not fit, nothing is changed. The form:\n${EXAMPLE}\n` +
      "Every line of a change begins with a blank (it stays), `-` (it goes) or `+` (it comes). Give about three lines that stay around each change; " +
      "where these are in the file more than once, name the function or class above it after `@@`. " +
      "`*** Move to: <path>` right after the header of an update also moves the file.",
    input: z.object({ patch: z.string().min(1) }),
    async run({ patch }, use) {
      const files = parsePatch(patch);
      await assertNamedOnce(kit, files);
      // Every entry is read and fitted before the first write, so a hunk that does not fit in the
      // third file leaves the first two as they were.
      const changes: FileChange[] = [];
      for (const file of files) changes.push(...(await changesOf(kit, file)));
      const done: string[] = [];
      for (const change of changes) {
        try {
          await applyChange(kit, change, use);
        } catch (error) {
          // Applied changes are not rolled back. A failure at the first one passes on as it is; a
          // later one also names the paths already changed, so that the model does not send them
          // again.
          if (done.length === 0) throw error;
          throw new Error(`${(error as Error).message} Already changed: ${done.join(", ")}.`);
        }
        done.push(change.path);
      }
      return textResult(`Changed ${done.join(", ")}.`);
    },
  });
}

/** Each entry is worked out from the workspace as it is now, so that a second one for a file would undo the first. */
async function assertNamedOnce({ place }: Toolkit, files: readonly PatchedFile[]): Promise<void> {
  const paths = files.flatMap((file) => {
    // A move to the file's own path counts as one name, or the entry would be refused as its own
    // duplicate.
    const movedTo = file.kind === "update" && file.movedTo;
    return movedTo && movedTo !== file.path ? [file.path, movedTo] : [file.path];
  });
  if (paths.length === 1) return;
  const named = await Promise.all(paths.map((path) => place.resolve(path)));
  // Compares the resolved places, not the spelling in the patch. With paths a, b, a the third
  // finds itself at index 0, which is below 2, and is reported.
  const again = named.findIndex((file, index) => named.indexOf(file) < index);
  if (again >= 0) throw new Error(`The patch names ${paths[again]} twice. Put its changes together.`);
}

/** What one entry of the patch changes. */
async function changesOf(kit: Toolkit, file: PatchedFile): Promise<FileChange[]> {
  const { path } = file;
  if (file.kind === "add") {
    await assertFree(kit, path);
    const text = file.lines.map((line) => `${line}\n`).join("");
    return [{ path, before: null, after: asReplacement("", text) }];
  }
  const before = await readForEdit(kit, path);
  if (file.kind === "delete") return [{ path, before, after: null }];
  const after = patched(before, file.hunks, path);
  if (!file.movedTo || file.movedTo === path) return [{ path, before, after }];
  await assertFree(kit, file.movedTo);
  // The new path takes over the mode of the old file. The stat has a result because readForEdit
  // has just read this path.
  const { mode } = (await kit.place.stat(path))!;
  return [
    { path: file.movedTo, before: null, after, mode },
    { path, before, after: null },
  ];
}

async function assertFree({ place }: Toolkit, path: string): Promise<void> {
  if (await place.stat(path)) throw new Error(`${path} exists already.`);
}

/**
 * The mark at the start of the text is cut off before the hunks are matched and put back
 * afterwards. patchText is not given the path, so its failures get it here.
 */
function patched(before: string, hunks: readonly Hunk[], path: string): string {
  try {
    const form = formOf(before);
    return form.mark + patchText(before.slice(form.mark.length), hunks, form);
  } catch (error) {
    throw new Error(`The patch does not fit ${path}: ${(error as Error).message}`);
  }
}
