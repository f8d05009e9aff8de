import { cutText } from "#shared/cut-text.ts";
import { linksAsWords } from "#shared/plain-preview.ts";
import { derivePromptSlug } from "../branch-name.ts";

const TITLE_LENGTHS = { min: 3, max: 80 };
const PROMPT_TITLE = { words: 7, max: 60 };
const MAX_BRANCH_NAME = 50;
const MAX_PROJECT_NAME_WORDS = 5;
const MAX_PROJECT_NAME_LEN = 60;
const MIN_PROJECT_NAME_LEN = 3;
const MAX_SUBDOMAIN_LEN = 26;

/** The thread's title as the model gave it, or one made from the prompt. */
export function normalizeTitle(value: unknown, prompt: string): string {
  const given = typeof value === "string" ? withoutEnd(onOneLine(value)) : "";
  if (given.length >= TITLE_LENGTHS.min && given.length <= TITLE_LENGTHS.max) return given;
  const [sentence = ""] = onOneLine(linksAsWords(prompt)).split(/(?<=[.!?])\s/, 1);
  const title = withoutEnd(sentence.split(" ").slice(0, PROMPT_TITLE.words).join(" "));
  const short = title.length > PROMPT_TITLE.max ? `${cutText(title, PROMPT_TITLE.max - 3)}...` : title;
  return short ? short[0]!.toUpperCase() + short.slice(1) : "New thread";
}

/** The name of a branch as the model gave it, or one made from the prompt. */
export function normalizeBranchName(value: unknown, prompt: string): string {
  const slug = (typeof value === "string" ? value : "")
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, MAX_BRANCH_NAME)
    .replace(/-$/, "");
  return slug || derivePromptSlug(prompt);
}

const ARTICLE = String.raw`(?:\s+(?:an?|the))?`;
const VERB =
  "make|build|create|write|generate|develop|design|start|add|implement|set\\s+up|scaffold|bootstrap|spin\\s+up";
/** What people say before they name the thing. */
const LEAD_INS = [
  "please",
  "(?:can|could|would)\\s+you(?:\\s+please)?",
  "help\\s+me",
  `(?:${VERB})(?:\\s+(?:me|us))?${ARTICLE}`,
  `i\\s+(?:want|need|would\\s+like)(?:\\s+to\\s+(?:make|build|create)${ARTICLE})?${ARTICLE}`,
].map((words) => new RegExp(`^${words}\\s+`, "i"));
/** Where the description of the thing begins. */
const DESCRIPTION = /\s(?:where|that|which|because|so\s+that|so\s+i|in\s+which)\s.*$/i;

/** What a text asks for, as the name of a project; empty when too little is left. */
export function stripToProjectName(text: string): string {
  let name = onOneLine(text.split("\n", 1)[0]!);
  for (let before = ""; before !== name; ) {
    before = name;
    for (const leadIn of LEAD_INS) name = name.replace(leadIn, "");
  }
  const words = name.replace(DESCRIPTION, "").replace(/[\s.!?,;:]+$/, "");
  const short = cutText(words.split(" ").slice(0, MAX_PROJECT_NAME_WORDS).join(" "), MAX_PROJECT_NAME_LEN).trim();
  return short.length < MIN_PROJECT_NAME_LEN ? "" : short.replace(/\b\w/g, (letter) => letter.toUpperCase());
}

export function normalizeProjectName(title: string, branchName: string, prompt: string): string {
  const sources = [title, branchName.replaceAll(/-+/g, " "), prompt];
  return sources.map(stripToProjectName).find(Boolean) ?? "New project";
}

/** A part of a web address: what the model gave, else made from the first of the other texts that has letters. */
export function normalizeSubdomain(value: unknown, ...others: string[]): string {
  return [typeof value === "string" ? value : "", ...others].map(slugLabel).find(Boolean) ?? "app";
}

function slugLabel(text: string): string {
  return text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, MAX_SUBDOMAIN_LEN)
    .replace(/-$/, "");
}

const onOneLine = (text: string) => text.trim().replace(/\s+/g, " ");
const withoutEnd = (text: string) => text.replace(/[.!?]+$/, "");
