import { expect, test } from "vitest";
import { nextTick, shallowRef } from "vue";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { type RecallSource, usePromptRecall } from "./prompt-recall.ts";
import type { RecallKey } from "./recall-navigator.ts";

const at = (minute: number) => new Date(2026, 0, 1, 12, minute);
/**
 * The number gives both the id and the minute of submission, so a higher one is newer wherever it
 * stands in the list.
 */
const run = (n: number, fields: Partial<Parameters<typeof conversationRun>[0]>) =>
  conversationRun({ id: `run-${n}`, submittedAt: at(n), ...fields });

/** A composer under the arrows: `text` with the caret at `|`. */
function composer(source: RecallSource) {
  // The ref is shallow: entries follow when a new source is assigned, not when a list inside it is
  // changed.
  const current = shallowRef(source);
  const prompts = usePromptRecall(() => current.value);
  let [text, caret] = ["", 0];
  return {
    ...prompts,
    current,
    // Without a bar the caret goes to the end, as after typing.
    write(next: string) {
      caret = next.includes("|") ? next.indexOf("|") : next.length;
      text = next.replace("|", "");
    },
    press(key: string, fields: Partial<RecallKey> = {}) {
      const answer = prompts.recall.keydown({
        key,
        altKey: false,
        ctrlKey: false,
        metaKey: false,
        shiftKey: false,
        composing: false,
        handled: false,
        menuOpen: false,
        attachmentCount: 0,
        text,
        selection: { start: caret, end: caret },
        visualLine: {},
        ...fields,
      });
      // A null answer leaves text and caret alone, so the next key starts from the same place.
      if (answer) [text, caret] = [answer.text, answer.caret];
      return answer ? `${text.slice(0, caret)}|${text.slice(caret)}` : null;
    },
  };
}

const SHOT = { id: "a", filename: "shot.png", mediaType: "image/png", byteSize: 1 };

test("recalls what the person asked in the thread, newest first and each once", () => {
  const { recall } = composer({
    runs: [
      run(1, { prompt: "First" }),
      run(6, { prompt: "Look at [Image 1: shot.png]", attachments: [SHOT] }),
      run(5, { prompt: "Please review the attached file.", attachments: [SHOT] }),
      run(2, { prompt: "Again" }),
      run(3, { prompt: "Steered", status: "merged", parentRunId: "run-1" }),
      run(4, { prompt: "Again" }),
      run(7, { prompt: "A schedule", promptOrigin: "automation" }),
      run(8, { prompt: "A worker's", parentRunId: "run-1" }),
      run(9, { prompt: "A question beside", botSlug: "contextual-ask" }),
    ],
  });
  // Runs 7, 8 and 9 are not the person's own prompts here, while the merged run 3 counts despite
  // its parent. Run 5 has no words beyond its file, and run 2 repeats the newer run 4.
  expect(recall.entries.map(({ text }) => text)).toEqual(["Look at", "Again", "Steered", "First"]);
});

test("recalls what the person asked last in each of their threads, as they have to write it", () => {
  // Holds just the fields that recallFromThreads reads. The equal times keep the threads in the
  // order given, and the null first prompt becomes a blank entry that is dropped.
  const thread = (id: string, latestHumanPrompt: string) =>
    ({ id, latestHumanPrompt, firstPrompt: null, parentThreadId: null, isLeadCycle: false, updatedAt: at(0) }) as never;
  const { recall } = composer({
    threads: [
      thread("1", "Fix this [Image 1: shot [2].png]"),
      thread("2", "Please review the attached file."),
      thread("3", "/help me"),
    ],
  });
  // The file name has brackets of its own and still goes as a whole. The leading slash is doubled
  // so that the text can be sent again as words.
  expect(recall.entries.map(({ text }) => text)).toEqual(["Fix this", "//help me"]);
});

test("the arrows walk through prompts and back to what was there", () => {
  const box = composer({ runs: [run(1, { prompt: "Old" }), run(2, { prompt: "Two\nlines" })] });
  // A blank draft still lets the arrows in, and its space shows later that exactly this text is
  // put back.
  box.write(" ");
  expect(box.press("ArrowUp")).toBe("Two\nlines|");
  expect(box.press("ArrowUp")).toBeNull(); // within the prompt
  box.write("Two|\nlines");
  // The caret is before the line break, but the line as drawn is not the first, so the key is left
  // to the editor.
  expect(box.press("ArrowUp", { visualLine: { first: false } })).toBeNull();
  expect(box.press("ArrowUp")).toBe("Old|");
  // There is nothing older than "Old"; it stays shown, so ArrowDown can still leave it.
  expect(box.press("ArrowUp")).toBeNull();
  // Going down puts the caret at the end of the first line, so the next press has to move through
  // the prompt before it leaves.
  expect(box.press("ArrowDown")).toBe("Two|\nlines");
  expect(box.press("ArrowDown")).toBeNull();
  box.write("Two\nlines|");
  expect(box.press("ArrowDown")).toBe(" |");

  expect(box.press("ArrowUp")).toBe("Two\nlines|");
  expect(box.press("Escape")).toBe(" |");
  expect(box.press("Escape")).toBeNull();
  box.press("ArrowUp");
  // An edit makes the prompt the person's own: the walk and the stashed space are forgotten, and
  // no key replaces the text.
  box.write("Two\nlines!");
  expect([box.press("Escape"), box.press("ArrowDown"), box.press("ArrowUp")]).toEqual([null, null, null]);
});

// Apart from the first row the text is empty, where a plain ArrowUp would bring "Old", so the one
// changed field is what stops it.
test.each<[string, string, Partial<RecallKey>]>([
  ["a text", "Mine", {}],
  ["a file", "", { attachmentCount: 1 }],
  ["an open menu", "", { menuOpen: true }],
  ["a modifier", "", { shiftKey: true }],
  ["a composition", "", { composing: true }],
])("%s keeps earlier prompts away", (_, text, fields) => {
  const box = composer({ runs: [run(1, { prompt: "Old" })] });
  box.write(text);
  expect(box.press("ArrowUp", fields)).toBeNull();
});

test("a prompt is there as soon as it is sent, and once when its run has come", async () => {
  const box = composer({ runs: [run(1, { prompt: "Go" })] });
  // The ids are compared too, because the text is "Go" both before and after the run arrives.
  const texts = () => box.recall.entries.map(({ id, text }) => [id, text]);
  // run-1 has the same text but was known already, so it does not count as this submission's run;
  // the local entry stands in front and hides it as a repeat.
  box.recordSubmission("Go", []);
  box.forgetSubmission(box.recordSubmission("Refused", []));
  expect(box.recordSubmission("Please review the attached file.", [SHOT])).toBeNull();
  expect(texts()).toEqual([["local:1", "Go"]]);
  // run-2 was not known when "Go" was sent, so it takes the place of local:1 and, being newer,
  // also stands for run-1.
  box.current.value = { runs: [run(1, { prompt: "Go" }), run(2, { prompt: "Go" })] };
  await nextTick();
  expect(texts()).toEqual([["run-2", "Go"]]);
});
