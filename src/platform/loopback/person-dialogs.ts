/*
 * Asks the person for a folder or for a choice among buttons and resolves with the answer,
 * cancelling included. A folder is first asked for through the desktop's programs, one after
 * another; if none of them can run, or an archive may be chosen too, a window shows a page that
 * browses folders. That page is asked again in a loop, each round with the folder, its entries and
 * the problem of the round before. Messages use such a page directly.
 */
import { execFile } from "node:child_process";
import { mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";
import { promisify } from "node:util";
import type { AppWindow, Platform, Size } from "../types.ts";
import { askInPage, type Question } from "./dialog-page.ts";

type FolderOptions = Parameters<Platform["chooseFolder"]>[0];
type MessageOptions = Parameters<Platform["message"]>[0];
type OpenWindow = (title: string, size: Size) => AppWindow;

const run = promisify(execFile);

/**
 * Asks the person for a folder: with the desktop's own dialog where a program shows one, else in a window of ours.
 * `ended` takes the program's dialog away.
 */
export async function chooseFolder(
  options: FolderOptions,
  openWindow: OpenWindow,
  ended: AbortSignal,
): Promise<string | null> {
  // None of these shows folders and files alike.
  for (const [program, args] of options.archive ? [] : folderPrograms(options)) {
    try {
      const { stdout } = await run(program, args, { signal: ended });
      // Drops the line break and a slash before it: "/some/where/\n" becomes "/some/where". For
      // the root, "/\n" leaves nothing, hence the fallback to "/".
      return stdout.replace(/\/?\n$/, "") || "/";
    } catch (error) {
      // Such a program ends with a status when the person cancels, and with a text when it is not there at all.
      if (ended.aborted || typeof (error as { code?: unknown }).code === "number") return null;
    }
  }
  const window = openWindow(options.title, { width: 560, height: 620 });
  return browseFolders(window, options).finally(() => window.close());
}

export async function showMessage(options: MessageOptions, openWindow: OpenWindow): Promise<number> {
  const { message, detail, buttons, cancel } = options;
  const window = openWindow(message, { width: 480, height: 320 });
  const answer = await askInPage(window, { title: message, detail, buttons, default: options.default, cancel });
  window.close();
  // A window closed without a press gives no answer and counts as the cancel button.
  return answer?.button ?? cancel;
}

function folderPrograms({ title, message }: FolderOptions): [program: string, args: string[]][] {
  if (process.platform === "darwin") {
    // The prompt is passed as an argument and not written into the script, so quotes in a title
    // cannot break it.
    const script = "on run argv\nPOSIX path of (choose folder with prompt (item 1 of argv))\nend run";
    return [["osascript", ["-e", script, message ?? title]]];
  }
  // Tried in this order: kdialog gets its turn only when zenity could not be run, not when the
  // person cancelled it.
  return [
    ["zenity", ["--file-selection", "--directory", `--title=${title}`]],
    ["kdialog", ["--title", title, "--getexistingdirectory", homedir()]],
  ];
}

/** The same without any program of the desktop. */
export async function browseFolders(window: AppWindow, options: FolderOptions): Promise<string | null> {
  const { title, message, button = "Open", create, archive = false } = options;
  const question: Question = { title, detail: message, buttons: ["Cancel", button], default: 1, cancel: 0 };
  let path = homedir();
  let problem: string | undefined;
  // Each round ends in a result or changes `path` or `problem` for the next one.
  for (;;) {
    const folders = await foldersIn(path, archive);
    const answer = await askInPage(window, { ...question, problem, path, folders });
    if (!answer || answer.button === 0) return null;
    const named = answer.path ?? path;
    // A relative path counts as not found; `stat` would resolve it against the working directory
    // of this process, which the person does not see.
    const entry = isAbsolute(named) ? await stat(named).catch(() => null) : null;
    if (archive && entry?.isFile() && isArchive(named)) return named;
    const isFolder = entry?.isDirectory();
    // An answer without a button means that an entry of the list was opened: go there if it is a
    // folder, else stay and show the problem.
    if (answer.button === undefined) path = isFolder ? named : path;
    else if (isFolder || (create && (await makeFolder(named)))) return named;
    problem = isFolder ? undefined : `There is no folder ${named}.`;
  }
}

const isArchive = (name: string) => /\.zip$/i.test(name);

async function foldersIn(path: string, withArchives: boolean): Promise<{ name: string; path: string }[]> {
  // A folder that cannot be read shows as empty, and the ".." entry still leads out of it.
  const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
  const inside = entries
    .filter((entry) => entry.isDirectory() || (withArchives && isArchive(entry.name)))
    .filter(({ name }) => !name.startsWith("."))
    .map(({ name }) => ({ name, path: join(path, name) }))
    .sort((a, b) => a.name.localeCompare(b.name));
  // The root has no parent, so it gets no ".." entry.
  return path === "/" ? inside : [{ name: "..", path: dirname(path) }, ...inside];
}

/**
 * Missing parents are made too, and a folder that exists already counts as made. Any failure, such
 * as a file in the way, gives false, which the caller shows as a problem.
 */
async function makeFolder(path: string): Promise<boolean> {
  if (!isAbsolute(path)) return false;
  return mkdir(path, { recursive: true }).then(
    () => true,
    () => false,
  );
}
