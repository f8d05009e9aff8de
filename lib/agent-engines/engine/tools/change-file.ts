import { relative, resolve } from "node:path/posix";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { countLines } from "#shared/workspace/line-counts.ts";
import type { ToolUse } from "../tool.ts";
import { assertText, fromByteText, toByteText } from "./text-file.ts";
import type { Toolkit } from "./toolkit.ts";

/** The new content of a file, with what stood there before; null stands for no file. Both are byte texts. */
export type FileChange = {
  path: string;
  before: string | null;
  after: string | null;
  /** The permission bits of a new file. */
  mode?: number;
};

/** Reads a file that is to be edited. It must be text, and as the model knows it. */
export async function readForEdit({ place, seen }: Toolkit, path: string): Promise<string> {
  const bytes = await place.read(path);
  assertText(path, bytes);
  seen.assertUnchanged(path, bytes);
  return toByteText(bytes);
}

/** Puts a change into the workspace, and tells of it. */
export async function applyChange({ place, seen }: Toolkit, change: FileChange, use: ToolUse): Promise<void> {
  const { path, before, after, mode } = change;
  const bytes = after === null ? null : fromByteText(after);
  if (bytes) await place.write(path, bytes, mode);
  else await place.remove(path);
  seen.noteChange(path, bytes);
  use.emit(changeEvent(relative(place.folder, resolve(place.folder, path)), before, after));
}

function changeEvent(path: string, before: string | null, after: string | null): TarnEvent {
  const kind = before === null ? "create" : after === null ? "delete" : "modify";
  return { kind: "file.change", data: { path, kind, ...countLines(before ?? "", after ?? "") } };
}
