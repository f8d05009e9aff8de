import { LOCAL_MODE_CLASSIFIER_PROMPT } from "#lib/bots/bot-seeds.ts";
import { promptText } from "#lib/prompt-text.ts";
import { cutText } from "#shared/cut-text.ts";
import type { ClassifiedMode } from "./prompt-classification.ts";

const PROMPT_CLASSIFIER_TRUNCATE_CHARS = 2_000;

export type ChatMessage = { role: "system" | "user"; content: string };

/** The mode of the prompt before, which tells what a "go on" means. */
export type PriorMode = Exclude<ClassifiedMode, "research">;

const text = (name: string, values?: Readonly<Record<string, string>>) =>
  promptText(`agent-runs/prompt-classifier/texts/${name}.md`, values);

/** The part of a prompt that is classified. */
export function classifiedPart(prompt: string): string {
  return cutText(prompt, PROMPT_CLASSIFIER_TRUNCATE_CHARS);
}

/** Asks for the classification of a prompt. */
export function promptClassifierMessages(prompt: string, priorMode: PriorMode | undefined): ChatMessage[] {
  const instructions = [LOCAL_MODE_CLASSIFIER_PROMPT, text("project-edit-intent")].join("\n\n");
  return [
    { role: "system", content: instructions },
    ...(priorMode ? [{ role: "system" as const, content: text("prior-mode", { mode: priorMode }) }] : []),
    { role: "user", content: prompt },
  ];
}
