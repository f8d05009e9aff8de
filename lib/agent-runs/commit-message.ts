import { BOT_IDENTITY } from "../auth/commit-identity.ts";

export type CommitMessage = { subject: string; body?: string };

export const COMMIT_TYPES = [
  "feat",
  "fix",
  "refactor",
  "docs",
  "test",
  "chore",
  "perf",
  "build",
  "ci",
  "style",
] as const;

export const SUBJECT_MAX = 120;
/** How many characters of a diff the writer of a message gets. */
export const COMMIT_MESSAGE_DIFF_BUDGET = 8_000;

/** What the model is told that writes a commit's message. */
export const COMMIT_MESSAGE_SYSTEM_PROMPT = [
  "Write one git commit message for the staged diff you are given. Output only the message: no preamble, no quotes, no code fence.",
  "First line: a conventional-commit subject, that is type, optional scope in parentheses, colon and summary, in the imperative mood, at most 72 characters, without a trailing period.",
  `Allowed types: ${COMMIT_TYPES.join(", ")}.`,
  "Optional body: after a blank line, one to three short lines that say why, not a list of files.",
  "Be specific to the actual change.",
].join("\n");

const SUBJECT = new RegExp(`^(?:${COMMIT_TYPES.join("|")})(?:\\([^()]+\\))?!?: \\S`);

const { name, email } = BOT_IDENTITY;
const TRAILER = `Co-authored-by: ${name} <${email}>`;
const escaped = [name, email].map((text) => RegExp.escape(text));
const HAS_TRAILER = new RegExp(`^co-authored-by:\\s*${escaped[0]}\\s*<${escaped[1]}>$`, "im");

/** Finds the message in a model's answer; null without a subject that follows the convention. */
export function parseCommitMessage(text: string): CommitMessage | null {
  const lines = text
    .trim()
    .replace(/^```[a-z]*\s*/i, "")
    .replace(/\s*```$/, "")
    .trim()
    .split("\n");
  const start = lines.findIndex((line) => SUBJECT.test(unquoted(line)));
  if (start === -1) return null;
  const subject = unquoted(lines[start]!).slice(0, SUBJECT_MAX);
  const body = lines
    .slice(start + 1)
    .filter((line) => !/^\s*```\s*$/.test(line))
    .join("\n")
    .trim();
  return body ? { subject, body } : { subject };
}

function unquoted(line: string): string {
  return line
    .trim()
    .replace(/^["'`]/, "")
    .replace(/["'`]$/, "");
}

export function buildCommitMessage({ subject, body }: CommitMessage): string {
  return [subject.trim(), body?.trim()].filter(Boolean).join("\n\n");
}

/** Names the application as a co-author, once, at the end of a commit's message or of another text for Git's readers. */
export function ensureCoauthorTrailer(text: string): string {
  const trimmed = text.trim();
  if (HAS_TRAILER.test(trimmed)) return trimmed;
  return trimmed ? `${trimmed}\n\n${TRAILER}` : TRAILER;
}
