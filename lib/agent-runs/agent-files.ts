/*
 * Turns Markdown files with YAML at their top into definitions of sub-agents. Files are gathered
 * folder by folder, sorted by name within a folder, and parsed in that same order, so position
 * decides which of two agents with one name is kept. Trouble with one file does not stop the
 * others: a missing folder or an unreadable file is passed over silently, while a file that is too
 * big or wrongly written is logged with the reason. The parser touches no disk and returns bad
 * input as an error value.
 */
import { readdir, readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join, resolve } from "node:path";
import { parse } from "yaml";
import { isFields, textOf } from "../agent-engines/loose-json.ts";
import type { Log } from "../log.ts";

/**
 * The order is the precedence: an agent in an earlier folder hides one of the same name in a later
 * folder.
 */
const FOLDERS = [".tarn/agents", ".agents/agents", ".claude/agents"];
/**
 * Counts the agents that were kept; skipped files and repeated names do not use it up.
 */
const MAX_AGENTS = 32;
const MAX_BYTES = 32_000;

/**
 * One letter or digit and up to 63 more characters, so a name cannot begin with a dot or hold a
 * slash.
 */
const NAME = /^[a-z0-9][a-z0-9._-]{0,63}$/i;
/** The YAML between two lines of dashes at the very start. */
const FRONT_MATTER = /^\uFEFF?---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)??---(?:\r?\n|$)/;

const LEVELS = ["low", "medium", "high", "maximum", "auto"] as const;
type AgentReasoningLevel = (typeof LEVELS)[number];
/** What other programs call these levels. */
const LEVEL_ALIASES = new Map<string, AgentReasoningLevel>([
  ["max", "maximum"],
  ["xhigh", "maximum"],
  ["minimal", "low"],
  ["none", "low"],
]);

/** A sub-agent that the person described in a file of their own. */
export type AgentDefinition = {
  name: string;
  /** Tells the lead when to use it. */
  description: string;
  instructions: string;
  tools?: string[];
  model?: string;
  reasoningLevel?: AgentReasoningLevel;
  source: string;
  path: string;
};

type AgentFile = { path: string; content: string; tooBig?: boolean };

/** Where people keep agent files below their home directory, or below another folder. */
export const agentFileDirs = (root = homedir()): string[] => FOLDERS.map((folder) => resolve(root, folder));

/** Reads the agent files of these folders. What cannot be read is left out. */
export async function loadLocalAgentFiles(
  dirs: readonly string[],
  source: string,
  log: Log,
): Promise<AgentDefinition[]> {
  const files: AgentFile[] = [];
  for (const dir of dirs) {
    const names = await readdir(dir).catch(() => []);
    const fitting = names.filter((name) => /\.md$/i.test(name) && !name.startsWith("."));
    // readdir promises no order; sorting lets the same file win at each load.
    for (const name of fitting.sort()) files.push(...(await readAgentFile(join(dir, name))));
  }
  return agentDefinitionsFrom(files, source, log);
}

async function readAgentFile(path: string): Promise<AgentFile[]> {
  try {
    const file = await stat(path);
    if (!file.isFile()) return [];
    // The size is checked before reading, so a huge file is not loaded; the mark lets the caller
    // log it.
    if (file.size > MAX_BYTES) return [{ path, content: "", tooBig: true }];
    return [{ path, content: await readFile(path, "utf8") }];
  } catch {
    return [];
  }
}

/** The agents that the files describe. Of several with one name the first holds. */
export function agentDefinitionsFrom(files: readonly AgentFile[], source: string, log: Log): AgentDefinition[] {
  const definitions = new Map<string, AgentDefinition>();
  for (const { path, content, tooBig } of files) {
    // Stands before the parsing, so the message comes at the next file even if that one is empty
    // or repeats a name.
    if (definitions.size === MAX_AGENTS) {
      log(`Agent files past the first ${MAX_AGENTS} were not read (${path} and later).`);
      break;
    }
    if (tooBig) {
      log(`The agent file ${path} was skipped: it is larger than ${MAX_BYTES} bytes.`);
      continue;
    }
    if (content === "") continue;
    const parsed = parseAgentFile(path, content, source);
    if ("error" in parsed) log(`The agent file ${path} was skipped: ${parsed.error}.`);
    else if (!definitions.has(parsed.name.toLowerCase())) definitions.set(parsed.name.toLowerCase(), parsed);
  }
  return [...definitions.values()];
}

/** The agent that the text describes, or what is wrong with it. */
export function parseAgentFile(path: string, text: string, source: string): AgentDefinition | { error: string } {
  const block = FRONT_MATTER.exec(text);
  if (!block) return { error: "it has no --- frontmatter block" };
  let frontMatter: unknown;
  try {
    // With nothing between the dashes the group is undefined; empty text parses to null, which the
    // mapping check then refuses.
    frontMatter = parse(block[1] ?? "");
  } catch (error) {
    const [reason] = (error instanceof Error ? error.message : String(error)).split("\n");
    return { error: `its frontmatter is not valid YAML (${reason})` };
  }
  if (!isFields(frontMatter)) return { error: "its frontmatter is not a mapping" };

  const name = (textOf(frontMatter["name"]) ?? basename(path).replace(/\.md$/i, "")).trim();
  if (!NAME.test(name)) return { error: `"${name}" is not a usable name (letters, digits, . _ -, up to 64)` };
  const description = (textOf(frontMatter["description"]) ?? "").replace(/\s+/g, " ").trim();
  if (!description) return { error: "its frontmatter has no description, which is how the lead knows when to use it" };
  const tools = toolsOf(frontMatter["tools"]);
  const model = textOf(frontMatter["model"])?.trim();
  // effort counts only where reasoningLevel is missing or null.
  const effort = textOf(frontMatter["reasoningLevel"] ?? frontMatter["effort"]);
  const reasoningLevel = effort === undefined ? undefined : levelOf(effort);
  // undefined means that no level was given, which is fine; null means an unknown one and refuses
  // the whole file.
  if (reasoningLevel === null) return { error: `effort "${effort}" is not one of ${LEVELS.join(", ")}` };
  return {
    name,
    description,
    instructions: text.slice(block[0].length).trim(),
    ...(tools.length > 0 && { tools }),
    ...(model && model.toLowerCase() !== "inherit" && { model }),
    ...(reasoningLevel && { reasoningLevel }),
    source,
    path,
  };
}

function toolsOf(value: unknown): string[] {
  const listed = Array.isArray(value) ? value : (textOf(value) ?? "").split(/[,\s]+/);
  // "Read, Grep Read" gives Read and Grep: blank entries fall out, and the Set keeps the first of
  // equal ones in their order.
  return [...new Set(listed.flatMap((tool) => textOf(tool)?.trim() || []))];
}

/**
 * "XHigh" becomes "xhigh", which is no level itself but leads to "maximum" through the aliases.
 */
function levelOf(effort: string): AgentReasoningLevel | null {
  const asked = effort.trim().toLowerCase();
  return LEVELS.find((level) => level === asked) ?? LEVEL_ALIASES.get(asked) ?? null;
}
