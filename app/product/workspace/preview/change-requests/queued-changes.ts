/*
 * Turns the queued changes into one numbered prompt, one markdown file with the details of each,
 * and up to four screenshots. The prompt, the headings in the file and the names of the
 * screenshots share one numbering, which is how a reader matches them. It counts only the changes
 * that are kept.
 */
import { changeRequestText } from "./change-request-text.ts";
import type { CapturedSelection, PageIssues } from "./selection.ts";
import { selectionOneLiner } from "./selection-summary.ts";

/** A change of the app that the person wants, and has not sent yet. */
export type QueuedChange = {
  id: string;
  prompt: string;
  /** What the person calls the place. */
  label: string;
  capturedAt: number;
  selection: CapturedSelection;
  issues: PageIssues;
  /** It may still be on its way. */
  screenshot: Promise<File | null>;
};

const SCREENSHOTS_MAX = 4;
const CONTEXT_FILE = "preview-changes.md";

/** One prompt for all of the changes, with the files that go with it. */
export async function queuedChangesPrompt(items: readonly QueuedChange[]): Promise<{ prompt: string; files: File[] }> {
  // Changes with a blank prompt go first, before anything is numbered.
  const kept = items.filter(({ prompt }) => prompt.trim());
  // Waits for pictures still on their way; a single one that rejects makes the whole prompt fail.
  const pictures = await Promise.all(kept.map(({ screenshot }) => screenshot));
  // The names are given before the missing pictures drop out. If only changes 1 and 3 have one,
  // the files are change-1 and change-3, not change-1 and change-2.
  const screenshots = pictures
    .map((file, index) => file && new File([file], `change-${index + 1}.${extensionOf(file)}`, { type: file.type }))
    .filter((file) => file !== null)
    .slice(0, SCREENSHOTS_MAX);
  // The dot after the number keeps change 1 from finding the picture of change 10. A picture
  // beyond the limit isn't found, so the prompt doesn't mention it.
  const pictureOf = (index: number) => screenshots.find(({ name }) => name.startsWith(`change-${index + 1}.`));

  const count = `${kept.length} queued change${kept.length === 1 ? "" : "s"}`;
  const list = kept.flatMap(({ prompt, selection }, index) => {
    const picture = pictureOf(index);
    return [
      `${index + 1}. ${prompt.trim().replaceAll("\n", "\n   ")}`,
      `   ${selectionOneLiner(selection)}${picture ? ` (screenshot: ${picture.name})` : ""}`,
    ];
  });
  const prompt = [
    `Make these ${count} from the live preview in one pass.`,
    `The selected element, page state, and nearby errors for each change are in the attached \`${CONTEXT_FILE}\`.`,
    "",
    ...list,
  ].join("\n");

  const context = kept.map(({ prompt: requestedChange, capturedAt, selection, issues }, index) => {
    const text = changeRequestText({
      requestedChange,
      capturedAt: new Date(capturedAt).toISOString(),
      selection,
      issues,
    });
    // Several texts stand in one file, so each heading gets its number; a text that starts
    // differently stays as it is.
    const titled = text.replace(/^# Live preview /, `# Change ${index + 1}: live preview `);
    return `<!-- Queued change ${index + 1} of ${kept.length} -->\n${titled}`;
  });
  const file = new File([context.join("\n\n---\n\n")], CONTEXT_FILE, { type: "text/markdown" });
  return { prompt, files: [file, ...screenshots] };
}

const extensionOf = ({ type }: File) => (type === "image/png" ? "png" : "jpg");
