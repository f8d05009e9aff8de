import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { filesOfCall } from "../history/files-of-call.ts";

/** The files that runs read and changed, each once, the latest mention last. One that was changed is not among the read. */
export type FileOperations = { read: string[]; modified: string[] };

const MAX_TRACKED_FILES = 40;
const MODIFYING_TOOLS = ["Edit", "MultiEdit", "Write", "ApplyPatch"];
const READING_TOOLS = ["Read"];
const MODIFIED_FILES_HEADING = "## Modified Files";
const READ_FILES_HEADING = "## Read Files";

/** What a run did to files, its workers' part included. */
export function extractFileOps({ tools }: Pick<TranscriptState, "tools">): FileOperations {
  const operations: FileOperations = { read: [], modified: [] };
  const calls = [...tools.values()].map(({ call }) => call).sort((a, b) => a.startedAt - b.startedAt);
  for (const call of calls) {
    if (MODIFYING_TOOLS.includes(call.name)) operations.modified.push(...filesOfCall(call));
    else if (READING_TOOLS.includes(call.name)) operations.read.push(...filesOfCall(call));
  }
  return mergeFileOps(operations);
}

/** Joins what came one after another. */
export function mergeFileOps(...operations: FileOperations[]): FileOperations {
  const modified = latest(operations.flatMap((each) => each.modified));
  const read = operations.flatMap((each) => each.read).filter((path) => !modified.includes(path));
  return { read: latest(read), modified };
}

const latest = (paths: string[]) => [...new Set(paths.toReversed())].slice(0, MAX_TRACKED_FILES).toReversed();

/** The lists as they follow a summary; empty when there are none. */
export function renderFileSections({ read, modified }: FileOperations): string {
  const section = (heading: string, paths: string[]) =>
    paths.length > 0 ? `\n\n${[heading, ...paths.map((path) => `- ${path}`)].join("\n")}` : "";
  return section(MODIFIED_FILES_HEADING, modified) + section(READ_FILES_HEADING, read);
}

/** Reads the lists out of a summary again. */
export function parseFileSections(summary: string): FileOperations {
  const operations: FileOperations = { read: [], modified: [] };
  for (const section of sectionsOf(summary)) {
    const list = listFor(section, operations);
    const items = section.split("\n").slice(1);
    list?.push(...items.map((line) => line.replace(/^[-*] /, "").trim()).filter((path) => path && path !== "(none)"));
  }
  return mergeFileOps(operations);
}

/** The summary without the lists, which a model is not to copy. */
export function stripFileSections(summary: string): string {
  const others = sectionsOf(summary).filter((section) => !listFor(section, { read: [], modified: [] }));
  return others
    .join("")
    .replace(/\n{3,}/g, "\n\n")
    .trimEnd();
}

const sectionsOf = (summary: string) => summary.split(/^(?=## )/m);

function listFor(section: string, { read, modified }: FileOperations): string[] | undefined {
  if (section.startsWith(`${MODIFIED_FILES_HEADING}\n`)) return modified;
  return section.startsWith(`${READ_FILES_HEADING}\n`) ? read : undefined;
}
