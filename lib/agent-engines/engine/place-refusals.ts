import { randomUUID } from "node:crypto";

/** What the model reads when a path is no use. */
export const refusals = {
  outside: (path: string) => `${path} lies outside the workspace.`,
  missing: (path: string) => `There is no ${path}.`,
  folder: (path: string) => `${path} is a folder.`,
  noFile: (path: string) => `${path} is no ordinary file.`,
  tooLarge: (path: string) =>
    `${path} is larger than ${MOST_FILE_BYTES / 1024 / 1024} MB. Read a part of it with a command.`,
  gitData: (path: string) => `${path} belongs to Git itself, which only its own commands change.`,
  noShell: "There is no shell here: this machine cannot keep commands from changing things.",
  cutOff:
    "The sandbox ended in the middle of this command, and runs again. The files of the workspace are as they were then; what else was running or installed in the sandbox may have to be started or installed again.",
  failed: (path: string, reason: string) => `${path} could not be used: ${reason || "the command for it ended early."}`,
};

export const MOST_FILE_BYTES = 32 * 1024 * 1024;

/** What the script below takes after the path. */
export const writeArguments = (bytes: Uint8Array, mode?: number): string[] => [
  randomUUID(),
  `${bytes.length}`,
  mode === undefined ? "" : (mode & 0o777).toString(8),
];

/**
 * Replaces the file of the first argument by what comes in. The second one names the draft, the third one tells how many
 * bytes are to come: a writer that dies halfway leaves the old file. The copy keeps permissions and owner, unless the
 * fourth one gives other permissions.
 */
export const WRITE_SCRIPT = `set -e
folder=\${1%/*}
mkdir -p "$folder"
draft="$folder/.$2"
trap 'rm -f "$draft"' EXIT
if [ -e "$1" ]; then cp -p "$1" "$draft"; fi
cat >"$draft"
[ "$(wc -c <"$draft")" -eq "$3" ]
[ -z "$4" ] || chmod "$4" "$draft"
mv -f "$draft" "$1"`;
