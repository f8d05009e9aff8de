/*
 * Keeps one diff model for each file key, and apart from it the model in which the person unfolded
 * lines. When a key comes with a new entry, the diff is read again and the lines shown before are
 * looked up in the new text and revealed there. The caller has to drop the keys it no longer
 * lists, or their models stay.
 */
import { ref } from "vue";
import { type DiffLayout, DiffModel, type UnfoldDirection } from "#kit/diff/diff-model.ts";
import type { ContentState } from "../change-list.ts";
import type { DiffFileEntry } from "../model/diff-file-entry.ts";
import { followLine } from "./follow-lines.ts";

type Known = { entry: DiffFileEntry; model: DiffModel };

/** What each file's diff shows, with what the person unfolded in it, also after the file has changed. */
export function createDiffModels(contentOf: (path: string) => ContentState | undefined) {
  const known = new Map<string, Known>();
  const unfolded = new Map<string, DiffModel>();
  // The maps are not reactive. `modelOf` reads this counter so that whatever renders from it runs
  // again after an unfolding. It starts at 0 and only rises, so the comparison there never holds.
  const unfoldings = ref(0);

  function read(entry: DiffFileEntry): DiffModel {
    const content = contentOf(entry.path);
    const text = content?.state === "done" && content.contents.kind === "text" ? content.contents : undefined;
    return DiffModel.read({ hunks: entry.diff, oldText: text?.oldContent, newText: text?.newContent });
  }

  return {
    /** Null for a file without lines to show. */
    modelOf(entry: DiffFileEntry): DiffModel | null {
      if (unfoldings.value < 0 || !entry.diff || entry.isBinary) return null;
      const before = known.get(entry.key);
      const shown = unfolded.get(entry.key);
      if (before?.entry === entry) return shown ?? before.model;
      let model = read(entry);
      // The carried model replaces the unfolded one, so the next change of the file starts from
      // what is shown now.
      if (shown) {
        model = carryOver(shown, model);
        unfolded.set(entry.key, model);
      }
      known.set(entry.key, { entry, model });
      return model;
    },
    unfold(key: string, layout: DiffLayout, position: number, direction: UnfoldDirection): void {
      // Starts from what is already unfolded, so that several unfoldings add up. A key that was
      // never read is left alone.
      const model = unfolded.get(key) ?? known.get(key)?.model;
      if (!model) return;
      unfolded.set(key, model.unfold(layout, position, direction));
      unfoldings.value++;
    },
    forgetAllBut(keys: ReadonlySet<string>): void {
      // Walking `known` is enough, as a key gets into `unfolded` only when it is in `known` too. A
      // Map allows deleting while its keys are walked.
      for (const key of known.keys()) {
        if (keys.has(key)) continue;
        known.delete(key);
        unfolded.delete(key);
      }
    },
  };
}

/** Shows the unchanged lines that were shown before, where they still are. */
function carryOver(before: DiffModel, now: DiffModel): DiffModel {
  let model = now;
  for (const block of before.blocks) {
    if (block.kind !== "same") continue;
    const [first, last] = [block.new, block.new + block.count - 1].map((line) =>
      followLine(before.newLines, now.newLines, line),
    ) as [number, number];
    model = model.reveal(first, last + 1);
  }
  return model;
}
