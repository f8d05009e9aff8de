import type { QuestionChannel } from "#lib/agent-runs/run-surface.ts";
import { text } from "./texts.ts";

/** Keeps an agent from answering for a case that it has not identified. */
export function caseIdentificationGuidance(channel: QuestionChannel): string {
  const unidentified =
    channel === "unattended"
      ? "Report the missing identifier in your handoff and leave the cause unresolved."
      : `Then your next action is a call of \`${channel}\` that asks for an identifying link or detail, before you search documents, code or records.`;
  return text("case-identification", { unidentified });
}

/** When an agent asks the person, and when it goes on by itself. */
export function userResponseContract(channel: QuestionChannel): string {
  return channel === "unattended" ? text("unattended-contract") : text("response-contract", { channel });
}
