/*
 * Reads a model's free-form reply into a `ClassifiedPrompt`, with the prompt as the source for
 * what the reply lacks. A JSON object with a valid intent is preferred, first as the whole text
 * and then as the first balanced object within it. Failing that, a mode named in a word is enough,
 * and the other fields are made from the prompt. Both ways end in `classified`, which cleans each
 * field, so callers get the same shape.
 */
import { type Fields, parseFields, textOf } from "#lib/agent-engines/loose-json.ts";
import { normalizeBranchName, normalizeProjectName, normalizeSubdomain, normalizeTitle } from "./names.ts";
import { CLASSIFIED_MODES, type ClassifiedMode, type ClassifiedPrompt } from "./prompt-classification.ts";
import { detectBuildPlanIntent, detectFanoutIntent } from "./wishes.ts";

const MAX_MODIFIES = 12;
const MAX_MODEL_PHRASE = 80;
const NO_MODEL = ["", "null", "none", "auto", "default"];

/** Reads what a model said of a prompt, whatever it said around it. Null when it holds no answer. */
export function readPromptAnswer(answer: string, prompt: string): ClassifiedPrompt | null {
  const text = answer.trim();
  const object = firstObject(text);
  for (const candidate of [text, object]) {
    const fields = parseFields(candidate);
    const intent = modeOf(fields?.["intent"]);
    if (fields && intent) return classified(fields, intent, prompt);
  }
  // An object without a valid intent gives at most its `mode` here; its other fields are dropped.
  const mode = bareMode(text, parseFields(object));
  return mode && classificationFromMode(mode, prompt);
}

/** What can be said of a prompt when only its mode is known. */
export function classificationFromMode(mode: ClassifiedMode, prompt: string): ClassifiedPrompt {
  return classified({ modifies: mode === "implementing" ? ["code"] : [] }, mode, prompt);
}

function classified(fields: Fields, intent: ClassifiedMode, prompt: string): ClassifiedPrompt {
  // Branch name and title come first because the project name and subdomain fall back on the
  // cleaned values.
  const branchName = normalizeBranchName(fields["branchName"], prompt);
  const title = normalizeTitle(fields["title"], prompt);
  const requestedModel = normalizeRequestedModel(fields["model"]);
  return {
    intent,
    taskSize: fields["taskSize"] === "large" ? "large" : "small",
    modifies: normalizeModifies(fields["modifies"]),
    branchName,
    malicious: fields["malicious"] === true,
    title,
    projectName: normalizeProjectName(title, branchName, prompt),
    subdomain: normalizeSubdomain(fields["subdomain"], branchName, title, prompt),
    fanout: fields["fanout"] === true || detectFanoutIntent(prompt),
    buildPlan: fields["buildPlan"] === true || detectBuildPlanIntent(prompt),
    ...(requestedModel && { requestedModel }),
  };
}

/** From the first brace to the one that closes it; those in texts count as well. Empty without such an object. */
function firstObject(text: string): string {
  // Without a brace `start` is -1 and the loop never runs. For `a {"b":{}} c {` the depth goes 1,
  // 2, 1, 0 and the scan stops there, so the last brace is not reached.
  const start = text.indexOf("{");
  let depth = 0;
  for (let at = start; at >= 0 && at < text.length; at++) {
    if (text[at] === "{") depth++;
    else if (text[at] === "}" && --depth === 0) return text.slice(start, at + 1);
  }
  return "";
}

/** The mode that an answer names in a word. */
function bareMode(text: string, object: Fields | null): ClassifiedMode | null {
  const words = text.toLowerCase();
  // The order matters. "**Asking**." matches once its signs are gone; `{"mode":"research"}`
  // becomes "moderesearch", so the field is looked at next, before the first word, which would be
  // "mode". "asking, since it..." matches only by its first word.
  return (
    modeOf(words.replace(/[^a-z]/g, "")) ?? modeOf(object?.["mode"]) ?? modeOf(words.split(/[^a-z]+/).find(Boolean))
  );
}

function modeOf(value: unknown): ClassifiedMode | null {
  const word = textOf(value)?.trim().toLowerCase();
  return CLASSIFIED_MODES.find((mode) => mode === word) ?? null;
}

function normalizeModifies(value: unknown): string[] {
  const entries = Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];
  // Duplicates go after lower-casing and before the cut, so they use up none of the 12 places.
  return [...new Set(entries.map((entry) => entry.trim().toLowerCase()).filter(Boolean))].slice(0, MAX_MODIFIES);
}

function normalizeRequestedModel(value: unknown): string | undefined {
  const phrase = (textOf(value) ?? "").trim().replace(/\s+/g, " ");
  // A phrase that is too long is dropped, not shortened.
  return NO_MODEL.includes(phrase.toLowerCase()) || phrase.length > MAX_MODEL_PHRASE ? undefined : phrase;
}
