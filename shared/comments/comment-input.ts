import { z } from "zod";

export const COMMENT_BODY_MAX = 64_000;
export const commentBodySchema = z.string().trim().min(1).max(COMMENT_BODY_MAX);

/** The word after the "@" of a mention. */
export const mentionHandleSchema = z.string().min(1).max(80);
export const specialistSlugSchema = z.string().min(1).max(100);

export const ONE_CONSULTANT = "Ask a model or a specialist, not both.";

/** A comment is answered by one model or one specialist at most. */
export function hasOneConsultant(request: { mentionedModel?: unknown; mentionedBot?: unknown }): boolean {
  return !(request.mentionedModel && request.mentionedBot);
}

/** The form in which mention queries and names are compared: "GPT 5.2" and "gpt-52" are the same. */
export function compactSearchText(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]+/g, "");
}
