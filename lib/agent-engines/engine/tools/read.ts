/*
 * Shows a workspace file to the model, either as a picture or as numbered lines within a limit of
 * lines and one of bytes. The bytes of a file that was shown are noted in `seen`, which keeps
 * their hash, so that a later edit can tell whether the file changed in between. A read that
 * throws notes nothing.
 */
import { z } from "zod";
import { cutText } from "#shared/cut-text.ts";
import { MOST_IMAGE_BYTES, pictureType } from "../picture.ts";
import { MOST_RESULT_BYTES } from "./long-results.ts";
import { assertText, formOf, toByteText } from "./text-file.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";

const MOST_LINES = 2_000;
/** With room for the first line, which tells where to read on. */
const MOST_BYTES = MOST_RESULT_BYTES - 500;
const LONGEST_LINE = 2_000;
export function readTool({ place, seen }: Toolkit): ToolBody {
  return toolBody({
    description:
      "Reads a file of the workspace. Text comes with line numbers (number, tab, line), pictures are shown. " +
      `One call gives at most ${MOST_LINES} lines; a first line in brackets then says where to read on. ` +
      "For a long file, find the place with Grep and read around it. Read several files in one step when you need them all.",
    input: z.object({
      path: z.string().min(1).describe("Relative to the workspace folder, or absolute."),
      offset: z.int().min(1).optional().describe("The first line to read, counted from 1."),
      limit: z.int().min(1).max(MOST_LINES).optional().describe("How many lines to read."),
    }),
    async run({ path, offset = 1, limit = MOST_LINES }) {
      const bytes = await place.read(path);
      const mediaType = pictureType(bytes);
      if (mediaType) {
        if (bytes.length > MOST_IMAGE_BYTES)
          throw new Error(`${path} is a picture of ${bytes.length} bytes, too large to show.`);
        seen.note(path, bytes);
        return { ok: true, content: [{ type: "image", mediaType, base64: Buffer.from(bytes).toString("base64") }] };
      }
      assertText(path, bytes);
      const file = toByteText(bytes);
      const { isUtf8, read } = formOf(file);
      // This comes before the note because it throws for an offset past the end, and the model has
      // then seen nothing of the file.
      const result = textResult(numberedLines(read(file), { path, offset, limit, isUtf8 }));
      seen.note(path, bytes);
      return result;
    },
  });
}

type Part = { path: string; offset: number; limit: number; isUtf8: boolean };

function numberedLines(text: string, { path, offset, limit, isUtf8 }: Part): string {
  if (text === "") return `[${path} is empty.]`;
  // The last line break ends a line and starts none: "a\nb\n" has two lines, not three.
  const lines = text.replace(/\r?\n$/, "").split(/\r?\n/);
  if (offset > lines.length) throw new Error(`${path} ends with line ${lines.length}.`);
  const shown: string[] = [];
  let length = 0;
  for (const line of lines.slice(offset - 1, offset - 1 + limit)) {
    const cut = line.length > LONGEST_LINE ? `${cutText(line, LONGEST_LINE)}… [${line.length} characters]` : line;
    const numbered = `${offset + shown.length}\t${cut}`;
    // Bytes are counted, not characters, with one more for the line break that joins the lines.
    length += Buffer.byteLength(numbered) + 1;
    // The first line is shown whatever its size, so each call gets at least one line further and
    // the offset to read on with always grows.
    if (length > MOST_BYTES && shown.length > 0) break;
    shown.push(numbered);
  }
  // With offset 101 and 50 lines shown this is 150, and in a file of 400 lines the model is told
  // to read on with offset 151.
  const last = offset + shown.length - 1;
  // A whole UTF-8 file needs no line in brackets, as there is nothing to add.
  if (offset === 1 && last === lines.length && isUtf8) return shown.join("\n");
  const more = last < lines.length ? ` Read on with offset ${last + 1}.` : "";
  // The real encoding may be another one.
  const guess = isUtf8 ? "" : " Not UTF-8; shown as Windows-1252.";
  return `[Lines ${offset} to ${last} of ${lines.length}.${more}${guess}]\n${shown.join("\n")}`;
}
