import type { ToolCall } from "#shared/events/tools.ts";
import { fieldsOf, filledTextOf, recordsOf, textOf } from "../loose-json.ts";

const PATH_ARGUMENTS = ["path", "file_path", "filePath"];
const PATCH_HEADER = /^\*\*\* (?:Add File|Update File|Delete File|Move to): (.+)$/gm;

/** The files that a call reads or changes, in whichever form its tool takes them: a path, a patch or a list of changes. */
export function filesOfCall({ args }: Pick<ToolCall, "args">): string[] {
  const path = PATH_ARGUMENTS.map((name) => args[name]).find(filledTextOf);
  const paths = path
    ? [path]
    : [
        ...Array.from((textOf(args["patch"]) ?? "").matchAll(PATCH_HEADER), ([, named]) => named),
        ...recordsOf(args["changes"]).flatMap(({ path, kind }) => [path, fieldsOf(kind)["move_path"]]),
      ];
  return [...new Set(paths.flatMap((named) => textOf(named)?.trim() || []))];
}
